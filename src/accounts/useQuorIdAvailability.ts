import { useEffect, useState } from 'react';
import { useServices } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { QuorIdAvailability } from '../messaging/contacts/quorIdService';

const REST_MS = 450;

type Answer = { quorId: string; reason: QuorIdAvailability['reason'] };

/** Asks the directory once the typing rests. An answer counts for the handle that it was asked for, and for no other. */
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
    }, REST_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [quorId, quorIdService]);

  const reason = answer?.quorId === quorId ? answer.reason : null;
  const quorIdAvailable = reason && ['available', 'unanswered'].includes(reason);
  // The field shows its rule only while it is empty.
  const invalid = `${t('vault.quorIdInvalid')} · ${t('vault.quorIdPlaceholder')}`;
  const problem = reason === 'invalid' ? invalid : t('vault.quorIdTaken');
  return {
    quorIdChecking: quorId !== '' && reason === null,
    /** Null while there is no answer. */
    quorIdAvailable,
    /** Nobody could say that it is taken. It may be used, and is asked about again once the account is there. */
    quorIdGuessed: reason === 'unanswered',
    quorIdError: quorIdAvailable === false ? problem : null,
  };
}
