/*
 * Shows the background service's switch, its health figures, warnings and the setup instructions,
 * all from the state that `useKeepAlive` supplies. The switch goes through `switchTo` and the
 * refresh button through `refresh`, so this component keeps no copy of the service's state. Its
 * own state is the number of kills the user has already dismissed, which is also kept in local
 * storage and decides whether the warning appears.
 */
import { RadioTower, ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { KeepAliveBridge, type KeepAliveHealthStats } from '../../device/keepAliveBridge';
import { readLocal, writeLocal } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Banner, Button, SettingsRow, Tag } from '../../ui';
import { formatHeartbeatAgo } from './formatHeartbeatAgo';
import styles from './KeepAlivePanel.module.css';
import { KeepAliveWizard } from './KeepAliveWizard';
import { useKeepAlive } from './useKeepAlive';

const DISMISSED_SERVICE_KILLS_KEY: LocalKey = 'halvex_phantom_ui_dismiss_kills_v1';
/**
 * Stands in when the reported interval is 0 or missing, so the card shows 75 seconds instead of 0.
 */
const HEARTBEAT_SECONDS_SHOWN_IF_PHONE_REPORTS_NONE = 75;

/**
 * Controls the phone's background service, which receives messages while the phone sleeps. Shows whether it works and which permissions it
 * lacks.
 */
export function KeepAlivePanel() {
  const t = useT();
  const { toast } = useServices();
  const { state, refresh, switchTo } = useKeepAlive();
  // A missing or unreadable entry gives 0, so that any reported kill counts as new.
  const [dismissed, setDismissed] = useState(() => Number(readLocal(DISMISSED_SERVICE_KILLS_KEY)) || 0);
  // There is nothing to show until the hook has a state. This return must stay below the hooks,
  // which React needs to run in the same order on every render.
  if (!state) return null;
  const { isRunning, health } = state;
  const kills = health?.unexpectedKillCount ?? 0;
  // Compares totals, not events. With 3 dismissed, a count of 3 stays quiet, while 4 shows the
  // banner again, with the total of 4 in its text.
  const hasNewKills = kills > dismissed;

  async function toggle(next: boolean) {
    Haptics.light();
    // Only an explicit `false` counts as a refusal. Any other result of `switchTo` passes without
    // a toast.
    if ((await switchTo(next)) === false) toast(t(next ? 'keepAlive.refusedStart' : 'keepAlive.refusedStop'));
  }
  // Hides the banner at once through the state, tells the phone which count was seen, and stores
  // it so that the banner stays away when the panel is opened again. All three use the same total.
  function dismiss() {
    setDismissed(kills);
    KeepAliveBridge.acknowledgeKills(kills);
    writeLocal(DISMISSED_SERVICE_KILLS_KEY, String(kills));
  }

  return (
    <div className={styles.panel}>
      <SettingsRow
        icon={<RadioTower size={20} />}
        title={t('keepAlive.title')}
        text={
          <>
            <Tag tone={isRunning ? 'success' : 'neutral'}>
              <span className={styles.dot} />
              {t(isRunning ? 'keepAlive.statusRunning' : 'keepAlive.statusStopped')}
            </Tag>
            <br />
            {t('keepAlive.desc')}
          </>
        }
        toggle={{ checked: isRunning, onChange: (next) => void toggle(next) }}
      />
      {health && <Health {...health} onRefresh={() => void refresh()} />}
      {health?.authFailReason && (
        <Banner tone="danger">{t('keepAlive.authFail', { why: health.authFailReason })}</Banner>
      )}
      {hasNewKills && (
        <Banner tone="warning" action={{ label: t('keepAlive.understood'), onPress: dismiss }}>
          {t('keepAlive.killAlert', { n: kills })}
        </Banner>
      )}
      <KeepAliveWizard state={state} hasNewKills={hasNewKills} />
    </div>
  );
}

/**
 * Shows the health figures. A time of 0 counts as missing: the last pong is preferred, then the
 * last heartbeat, and if both are 0 the formatter says that there was none. The refresh callback
 * arrives along with the health fields, so it is split off first.
 */
function Health({ onRefresh, ...health }: KeepAliveHealthStats & { onRefresh(): void }) {
  const t = useT();
  const { wsConnected, lastPongAt, lastHeartbeatAt, dozeIntervalSec, unexpectedKillCount } = health;
  return (
    <section className={styles.card}>
      <header className={styles.head} data-tone={wsConnected ? 'success' : 'warning'}>
        <ShieldCheck size={18} aria-hidden="true" />
        <h2>{t('keepAlive.health')}</h2>
        <Button small onClick={onRefresh}>
          {t('common.refresh')}
        </Button>
      </header>
      <dl className={styles.figures}>
        <div data-tone={wsConnected ? 'success' : 'warning'}>
          <dt>{t('keepAlive.channel')}</dt>
          <dd>
            <span className={styles.dot} /> {t(wsConnected ? 'keepAlive.connected' : 'keepAlive.waiting')}
          </dd>
        </div>
        <div>
          <dt>{t('keepAlive.lastHeartbeat')}</dt>
          <dd>{formatHeartbeatAgo(lastPongAt || lastHeartbeatAt)}</dd>
        </div>
        <div>
          <dt>{t('keepAlive.dozePeriod')}</dt>
          <dd>{t('keepAlive.seconds', { n: dozeIntervalSec || HEARTBEAT_SECONDS_SHOWN_IF_PHONE_REPORTS_NONE })}</dd>
        </div>
        <div>
          <dt>{t('keepAlive.killed')}</dt>
          <dd>{t('keepAlive.times', { n: unexpectedKillCount || 0 })}</dd>
        </div>
      </dl>
    </section>
  );
}
