import { useEffect, useEffectEvent, useState } from 'react';
import { useServices } from '../foundation/app';
import { isEncryptedPayload } from '../vault/migrationLink';
import { isPrivateKey, sanitizeMnemonic } from '../vault/secretText';
import { resolveQuorId } from './resolveQuorId';

const REST_MS = 150;
/** Until the directory answers. */
const AGAIN_MS = 3_000;

/** As long as a phrase, or a link with one. Whose account an encrypted link holds, nobody knows yet. */
const isComplete = (text: string) =>
  !isEncryptedPayload(text) && (sanitizeMnemonic(text).split(' ').length >= 12 || isPrivateKey(text));

type Answer = { text: string; quorId: string | null; nickname: string; isOff?: boolean; isAwaited?: boolean };

/** Finds out whose phrase or key was typed. An answer counts for the text that it was found for, and for no other. */
export function useResolvedQuorId(text: string, onResolved: (quorId: string) => void) {
  const services = useServices();
  const [answer, setAnswer] = useState<Answer | null>(null);

  /** False while nobody says whose it is. */
  const resolve = useEffectEvent(async (isCurrent: () => boolean): Promise<boolean> => {
    const found = await resolveQuorId(text, services).catch(() => undefined);
    // Or the user types it by now.
    if (!isCurrent() || (answer?.text === text && answer.isOff)) return true;
    if (found === undefined) {
      setAnswer({ text, quorId: null, nickname: '', isAwaited: true });
      return false;
    }
    setAnswer({ text, quorId: found?.quorId ?? null, nickname: found?.nickname ?? '' });
    if (found) onResolved(found.quorId);
    return true;
  });

  useEffect(() => {
    if (!isComplete(text)) return;
    let isCurrent = true;
    const look = async () => {
      if (!(await resolve(() => isCurrent)) && isCurrent) timer = setTimeout(look, AGAIN_MS);
    };
    let timer = setTimeout(look, REST_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [text]);

  const current = answer?.text === text ? answer : null;
  return {
    isResolvingId: isComplete(text) && !current,
    /** The directory does not answer. */
    isHandleAwaited: Boolean(current?.isAwaited && !current.isOff),
    resolvedQuorId: (!current?.isOff && current?.quorId) || null,
    autoResolveOff: current?.isOff ?? false,
    resolvedNickname: current?.nickname ?? '',
    /** It is as long as a phrase, and is none. */
    isNoSecret: current !== null && current.quorId === null && !current.isAwaited,
    /** The user types another one. */
    handleClearResolvedId: () => setAnswer(current && { ...current, isOff: true }),
  };
}
