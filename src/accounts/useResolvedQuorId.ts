import { useEffect, useEffectEvent, useState } from 'react';
import { useServices } from '../foundation/app';
import { holdsSecret, resolveQuorId } from './resolveQuorId';

const REST_MS = 150;

type Answer = { text: string; quorId: string | null; nickname: string };

/** Finds out whose phrase or key was typed. An answer counts for the text that it was found for, and for no other. */
export function useResolvedQuorId(text: string, onResolved: (quorId: string) => void) {
  const services = useServices();
  const [answer, setAnswer] = useState<Answer | null>(null);
  const isSecret = text !== '' && holdsSecret(text);

  const resolve = useEffectEvent(async (isCurrent: () => boolean) => {
    const found = await resolveQuorId(text, services).catch(() => null);
    if (!isCurrent()) return;
    setAnswer({ text, quorId: found?.quorId ?? null, nickname: found?.nickname ?? '' });
    if (found) onResolved(found.quorId);
  });

  useEffect(() => {
    if (!isSecret) return;
    let isCurrent = true;
    const timer = setTimeout(() => resolve(() => isCurrent), REST_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [text, isSecret]);

  const current = answer?.text === text ? answer : null;
  return {
    isResolvingId: isSecret && !current,
    resolvedQuorId: current?.quorId ?? null,
    resolvedNickname: current?.nickname ?? '',
    /** The user types another one. */
    handleClearResolvedId: () => setAnswer(current && { ...current, quorId: null }),
  };
}
