import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import type { CallLog, CallLogReason } from '../../protocol/controls/localNotices';

/** The duration of a call in minutes and seconds, such as "07:05" or "62:05". */
export function formatCallDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1_000));
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

const CALL_END_TEXTS: Record<CallLogReason, TextKey> = {
  ended: 'call.ended',
  ended_dur: 'call.endedDur',
  reject_remote: 'call.rejectRemote',
  reject_self: 'call.rejectSelf',
  cancel_remote: 'call.cancelRemote',
  cancel_self: 'call.cancelSelf',
  busy: 'call.busy',
  missed_remote: 'call.missedRemote',
  missed_self: 'call.missedSelf',
  no_answer_remote: 'call.noAnswerRemote',
  failed: 'call.failed',
  unsupported: 'call.unsupported',
  stale: 'call.staleInvite',
  start_fail: 'call.startFail',
  accept_fail: 'call.acceptFail',
};

/** The notice that a call leaves in its conversation. */
export function callLogText({ reason, mode, durMs = 0, err }: CallLog): string {
  if (err && reason === 'failed') return err;
  if (err && reason === 'start_fail') return translate('call.startFailDetail', { err });
  if (err && reason === 'accept_fail') return translate('call.acceptFailDetail', { err });
  const kind = translate(mode === 'video' ? 'call.kindVideo' : 'call.kindAudio');
  return translate(CALL_END_TEXTS[reason], { kind, dur: formatCallDuration(durMs) });
}
