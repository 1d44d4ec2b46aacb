import { useEffect, useEffectEvent, useState } from 'react';
import { useServices } from '../foundation/app';
import { isEncryptedPayload } from '../vault/migrationLink';
import { isPrivateKey, sanitizeMnemonic } from '../vault/secretText';
import { resolveQuorId } from './resolveQuorId';

const FIND_ACCOUNT_OF_TYPED_PHRASE_DEBOUNCE_MS = 150;
const FIND_ACCOUNT_OF_TYPED_PHRASE_RETRY_INTERVAL_MS = 3_000;

/**
 * Whether the text looks like a complete recovery phrase, a link with one, or a private key. False for an encrypted link: without its
 * password, nobody can see which account it contains.
 */
const looksComplete = (text: string) =>
  !isEncryptedPayload(text) && (sanitizeMnemonic(text).split(' ').length >= 12 || isPrivateKey(text));

type Answer = { text: string; quorId: string | null; nickname: string; isOff?: boolean; isAwaited?: boolean };

/** Finds the handle of the account whose recovery phrase or key was typed. Ignores the answer if the user has typed another text since. */
export function useResolvedQuorId(text: string, onResolved: (quorId: string) => void) {
  const services = useServices();
  const [answer, setAnswer] = useState<Answer | null>(null);

  /** Looks up the handle for the typed recovery phrase or key. Returns false if the directory did not answer, so that it is asked again. */
  const resolve = useEffectEvent(async (isCurrent: () => boolean): Promise<boolean> => {
    const found = await resolveQuorId(text, services).catch(() => undefined);
    // Ignore the directory's answer if the user has typed another phrase or key since, or has chosen to type the handle.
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
    if (!looksComplete(text)) return;
    let isCurrent = true;
    const look = async () => {
      if (!(await resolve(() => isCurrent)) && isCurrent)
        timer = setTimeout(look, FIND_ACCOUNT_OF_TYPED_PHRASE_RETRY_INTERVAL_MS);
    };
    let timer = setTimeout(look, FIND_ACCOUNT_OF_TYPED_PHRASE_DEBOUNCE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [text]);

  const current = answer?.text === text ? answer : null;
  return {
    isResolvingId: looksComplete(text) && !current,
    /** True while the directory does not answer. The app asks again every few seconds. */
    isHandleAwaited: Boolean(current?.isAwaited && !current.isOff),
    resolvedQuorId: (!current?.isOff && current?.quorId) || null,
    autoResolveOff: current?.isOff ?? false,
    resolvedNickname: current?.nickname ?? '',
    /** The text is as long as a recovery phrase, but is not a valid one. */
    isNoSecret: current !== null && current.quorId === null && !current.isAwaited,
    /** Lets the user type another handle than the one that was found. */
    handleClearResolvedId: () => setAnswer(current && { ...current, isOff: true }),
  };
}
