import { useT } from '../foundation/LocaleProvider';
import { formatCallDuration } from '../messaging/wording/callLogText';
import { useNow } from '../ui/useNow';
import type { CallUiState } from './callState';

/** Text for the phase of a call, or its duration once it is connected. */
export function CallStatus({ call: { phase, mode, connectedAt } }: { call: CallUiState }) {
  const t = useT();
  if (phase === 'connected') return <Timer since={connectedAt ?? 0} />;
  if (phase === 'incoming') return t(mode === 'video' ? 'call.inviteVideo' : 'call.inviteAudio');
  return t(phase === 'outgoing' ? 'call.calling' : 'call.connecting');
}

const Timer = ({ since }: { since: number }) => formatCallDuration(useNow('second') - since);
