import { useApp } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { selectWaiting } from '../../messaging/selectWaiting';
import type { GatewayStatus } from '../../messaging/state';
import { connectionStatusLabel } from '../../messaging/wording/connectionStatusLabel';
import { ConnectionDot } from '../../ui';
import styles from './ConnectionStatus.module.css';

const KINDS: Record<GatewayStatus, 'ok' | 'wait' | 'bad'> = {
  ok: 'ok',
  wait: 'wait',
  reconnect: 'wait',
  rest: 'bad',
  key_fail: 'bad',
  load_fail: 'bad',
};

/** Beside the title: how the connection is, in one colour. */
export function ConnectionMark() {
  const t = useT();
  const kind = useApp((state) => KINDS[state.gatewayStatus]);
  return <ConnectionDot state={kind} label={t(`conn.${kind}`)} />;
}

/** Under the title: what is wrong while something is, and how many messages wait for it to end. */
export function ConnectionStatus() {
  const t = useT();
  const status = useApp((state) => state.gatewayStatus);
  const waiting = useApp(selectWaiting);
  const kind = KINDS[status];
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
