/** Texts and reasons for the end of a call, as the conversation shows them. */
import { errorMessageFor } from '../foundation/errorMessageFor';
import type { TextKey } from '../foundation/texts/catalogs';
import { translate } from '../foundation/translate';
import type { CallLog } from '../protocol/controls/localNotices';
import type { CallUiState } from './callState';
import { isMediaPermissionError } from './link/capture';

export type FinishReason = 'reject' | 'cancel' | 'busy' | 'missed' | 'failed' | 'ended' | 'hangup';

/** The reason for the end of a call, as the conversation shows it. `remote` means that the other person ended the call. */
export function callLogReasonFor(
  reason: FinishReason,
  remote: boolean,
  { connectedAt, role }: Pick<CallUiState, 'connectedAt' | 'role'>,
  now: number,
): Pick<CallLog, 'reason' | 'durMs'> {
  if (reason === 'reject' || reason === 'cancel' || reason === 'missed')
    return { reason: `${reason}_${remote ? 'remote' : 'self'}` };
  if (reason === 'busy' || reason === 'failed') return { reason };
  if (connectedAt !== null) return { reason: 'ended_dur', durMs: now - connectedAt };
  if (role === 'callee') return { reason: 'ended' };
  return { reason: remote ? 'no_answer_remote' : 'cancel_self' };
}

export type CallStage = 'ice' | 'media' | 'sdp';

const MAX_CALL_ERROR_DETAIL_CHARS = 90;
const CHINESE_ERROR_MESSAGE_PATTERN = /[\u4e00-\u9fa5]/;
const DEVICE_ERRORS: Readonly<Record<string, TextKey>> = {
  NotFoundError: 'call.mediaMissing',
  DevicesNotFoundError: 'call.mediaMissing',
  NotReadableError: 'call.mediaBusy',
  TrackStartError: 'call.mediaBusy',
  OverconstrainedError: 'call.mediaUnsuited',
};

/**
 * Explains why a call could not start or be answered. The explanation is shown next to the text of `fallbackKey`, so it does not repeat
 * that text.
 */
export function describeCallError(error: unknown, fallbackKey: TextKey, stage: CallStage): string {
  const where = `[${stage}]`;
  if (!(error instanceof Error)) return where;
  const isRefused = isMediaPermissionError(error);
  if (isRefused && CHINESE_ERROR_MESSAGE_PATTERN.test(error.message)) return error.message;
  const key = isRefused ? 'call.mediaDenied' : DEVICE_ERRORS[error.name];
  if (key) return `${translate(key)} (${where} ${error.name})`;
  const message = errorMessageFor(error, fallbackKey);
  if (message !== translate(fallbackKey)) return message;
  return `${where} ${[error.name, error.message].filter(Boolean).join(': ').slice(0, MAX_CALL_ERROR_DETAIL_CHARS)}`;
}
