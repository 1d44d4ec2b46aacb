import { useApp } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { selectWaitingCount } from '../../messaging/selectWaitingCount';
import type { GatewayStatus } from '../../messaging/state';
import { connectionStatusLabel } from '../../messaging/wording/connectionStatusLabel';
import { ConnectionDot } from '../../ui';
import styles from './ConnectionStatus.module.css';

const STATUS_KINDS: Record<GatewayStatus, 'ok' | 'wait' | 'bad'> = {
  ok: 'ok',
  wait: 'wait',
  reconnect: 'wait',
  rest: 'bad',
  key_fail: 'bad',
  load_fail: 'bad',
};

/** A dot beside the title. Its colour shows the state of the connection. */
export function ConnectionMark() {
  const t = useT();
  const kind = useApp((state) => STATUS_KINDS[state.gatewayStatus]);
  return <ConnectionDot state={kind} label={t(`conn.${kind}`)} />;
}

/** A line under the title while the connection has a problem, with the number of messages that wait for it. */
export function ConnectionStatus() {
  const t = useT();
  const status = useApp((state) => state.gatewayStatus);
  const waiting = useApp(selectWaitingCount);
  const kind = STATUS_KINDS[status];
  const words = connectionStatusLabel(status, kind === 'wait' ? '' : kind);
  return (
    <span className={styles.words} role="status">
      {words && (
        <span className={styles.late}>
          {words}
          {waiting > 0 && t('thread.connQueued', { n: waiting })}
        </span>
      )}
    </span>
  );
}
