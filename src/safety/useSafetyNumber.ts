import { useEffect, useState } from 'react';
import { useServices } from '../foundation/app';
import type { Did } from '../foundation/records';

type Answer = { status: 'ready'; number: string } | { status: 'failed'; error: unknown; retry(): void };
export type SafetyNumberView = { status: 'calculating' } | Answer;

/** The safety number of the user and this contact, in groups of five digits. */
export function useSafetyNumber(did: Did): SafetyNumberView {
  const services = useServices();
  const [answer, setAnswer] = useState<Answer | null>(null);
  const isMissing = answer === null;

  useEffect(() => {
    if (!isMissing) return;
    let isCurrent = true;
    const give = (result: Answer) => isCurrent && setAnswer(result);
    const compute = async () => {
      const { session } = services;
      if (!session) throw new Error('Not connected');
      return session.crypto.safetyNumber(did);
    };
    compute().then(
      (number) => give({ status: 'ready', number }),
      (error) => give({ status: 'failed', error, retry: () => setAnswer(null) }),
    );
    return () => {
      isCurrent = false;
    };
  }, [services, did, isMissing]);

  return answer ?? { status: 'calculating' };
}
