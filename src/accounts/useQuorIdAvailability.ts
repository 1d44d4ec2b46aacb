import { useEffect, useState } from 'react';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { QuorIdAvailability } from '../messaging/contacts/quorIdService';

const HANDLE_AVAILABILITY_CHECK_DEBOUNCE_MS = 450;

type Answer = { quorId: string; reason: QuorIdAvailability['reason'] };

/**
 * Asks the directory whether a handle is free, when the user pauses typing. Ignores the answer if the user has typed another handle since.
 */
export function useQuorIdAvailability(quorId: string) {
  const t = useT();
  const { quorIdService } = useServices();
  const [answer, setAnswer] = useState<Answer | null>(null);

  useEffect(() => {
    if (!quorId) return;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const { reason } = await quorIdService.checkAvailability(quorId).catch(() => ({ reason: 'unanswered' as const }));
      if (isCurrent) setAnswer({ quorId, reason });
    }, HANDLE_AVAILABILITY_CHECK_DEBOUNCE_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [quorId, quorIdService]);

  const reason = answer?.quorId === quorId ? answer.reason : null;
  const quorIdAvailable = reason && ['available', 'unanswered'].includes(reason);
  // The error repeats the rule for handles from the placeholder, which is hidden as soon as something is typed.
  const invalid = `${t('vault.quorIdInvalid')} · ${t('vault.quorIdPlaceholder')}`;
  const problem = reason === 'invalid' ? invalid : t('vault.quorIdTaken');
  return {
    quorIdChecking: quorId !== '' && reason === null,
    /** Whether the typed handle can be used. Null until the directory has answered. */
    quorIdAvailable,
    /** The directory did not answer. The handle can be used, and is checked again after the user has signed up. */
    quorIdGuessed: reason === 'unanswered',
    quorIdError: quorIdAvailable === false ? problem : null,
  };
}
