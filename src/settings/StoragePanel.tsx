/*
 * Reads the storage estimate and the media cache's figures, shows them, and offers ways to delete
 * cached media or ask for persistent storage. `refresh` is the one place that fills `now`; it runs
 * on mount, every 30 seconds, and after each cleaning or request for persistence. Cleaning by
 * button goes through `clean`, which reports its result in `notice`. What a cleaning leaves behind
 * can be removed by `cleanMore`, after the user confirms.
 */
import { TriangleAlert } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { type StorageEstimate, StorageQuota } from '../device/storageQuota';
import { useApp, useServices } from '../foundation/app';
import { appEventBus } from '../foundation/appEventBus';
import { useT } from '../foundation/LocaleProvider';
import type { Cleaned, Freed } from '../messaging/media/mediaCache';
import { Button, ProgressBar } from '../ui';
import styles from './StoragePanel.module.css';

const SHOWN_STORAGE_USE_REFRESH_INTERVAL_MS = 30_000;
const { formatBytes } = StorageQuota;

/** The warnings about full storage. Each is shown when the used part of the storage reaches `from`. */
const STORAGE_WARNINGS = [
  { from: 0.9, text: 'storage.critical', event: 'CRITICAL' },
  { from: 0.8, text: 'storage.warn', event: 'WARN' },
  { from: 0.6, text: 'storage.warn60', event: undefined },
] as const;
/**
 * Makes the placeholder values for the texts: `n` is the number of items, `bytes` their formatted
 * size.
 */
const size = ({ count, bytes }: Freed) => ({ n: count, bytes: formatBytes(bytes) });
/**
 * The first match wins, so `STORAGE_WARNINGS` must stay sorted from high to low. A ratio of 0.85
 * misses 0.9 and matches 0.8, which gives `storage.warn`; 0.5 matches none and gives undefined.
 */
const levelOf = (ratio: number) => STORAGE_WARNINGS.find(({ from }) => ratio >= from);

type StorageState = { estimate: StorageEstimate; kept: Freed; old: Freed; isPersisted: boolean };

/**
 * Shows how much storage the app uses, and lets the user free some of it. If the storage is nearly full, opening the panel already deletes
 * cached media.
 */
export function StoragePanel() {
  const t = useT();
  const { mediaCache, overlays, toast } = useServices();
  const isDiskFull = useApp((state) => state.isDiskFull);
  const [now, setNow] = useState<StorageState>();
  // The result of the latest cleaning. `left` is set only by `clean`, as the automatic cleaning
  // doesn't report what remains.
  const [notice, setNotice] = useState<{ how: 'cleaned' | 'autoCleaned'; freed: Freed; left?: Freed }>();
  const [isCleaning, setCleaning] = useState(false);

  const refresh = useCallback(async () => {
    // The four reads run side by side and are stored together, so the figures on screen belong to
    // one moment. If one fails, the former state stays.
    const [estimate, kept, old, isPersisted] = await Promise.all([
      StorageQuota.estimate(),
      mediaCache.stats(),
      mediaCache.old(),
      StorageQuota.isPersisted(),
    ]);
    setNow({ estimate, kept, old, isPersisted });
    const { usage, quota, usageRatio } = estimate;
    // The level that starts at 0.6 has no event, so nothing is emitted below 0.8. Above that, the
    // event is repeated at every refresh, so listeners must cope with repeats.
    const level = levelOf(usageRatio)?.event;
    if (level) appEventBus.emit('storage:pressure', { usage, quota, level });
  }, [mediaCache]);

  useEffect(() => {
    // Swallows errors, because a failed background look just leaves the former figures until the
    // next one.
    const look = () => refresh().catch(() => undefined);
    const cleanUp = async () => {
      const freed = await mediaCache.makeRoomWhenCrowded();
      if (!freed.count) return;
      setNotice({ how: 'autoCleaned', freed });
      await look();
    };
    // Looks first, so that the panel appears without waiting for the automatic cleaning. That
    // cleaning looks again only if it has deleted something.
    void look()
      .then(cleanUp)
      .catch(() => undefined);
    const timer = setInterval(look, SHOWN_STORAGE_USE_REFRESH_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [refresh, mediaCache]);

  // Runs one cleaning and reports it. `mediaCache.clear` and `mediaCache.clearOld` are handed over
  // as bare functions, so they must work without `this`.
  async function clean(remove: () => Promise<Cleaned>) {
    Haptics.light();
    setCleaning(true);
    // Removes the former result, so that a failure doesn't leave an old success on screen.
    setNotice(undefined);
    try {
      const { left, ...freed } = await remove();
      setNotice({ how: 'cleaned', freed, left });
      await refresh();
    } catch {
      toast(t('storage.failed'));
    }
    setCleaning(false);
  }

  async function cleanMore(left: Freed) {
    const question = {
      title: t('storage.moreTitle', size(left)),
      text: t('storage.moreText'),
      confirmLabel: t('storage.more', size(left)),
      danger: true,
    };
    // Passes on the number of bytes that the dialog showed, so the request rests on the amount the
    // user agreed to.
    if (await overlays.confirm(question)) await clean(() => mediaCache.clearUnconfirmed(left.bytes));
  }

  async function persist() {
    Haptics.light();
    const isPersisted = await StorageQuota.requestPersistence();
    if (!isPersisted) toast(t('storage.refused'));
    await refresh();
  }

  // Nothing is shown until a refresh has succeeded. If the first one fails, the timer tries again.
  if (!now) return null;
  const { estimate, kept, old, isPersisted } = now;
  // Browsers may report more free storage than there is. So the storage counts as full if a write has failed.
  const level = isDiskFull ? STORAGE_WARNINGS[0] : levelOf(estimate.usageRatio);
  // May exceed 100 if usage is above the quota: a ratio of 1.04 gives 104, while the bar stops at
  // full.
  const percent = Math.round(estimate.usageRatio * 100);
  // An empty remainder counts as none, which hides both its text and the button for deleting more.
  const left = notice?.left?.count ? notice.left : undefined;
  return (
    <div className={styles.panel} data-level={level?.event}>
      {estimate.quota > 0 && (
        <>
          <div className={styles.bar}>
            <ProgressBar value={Math.min(1, estimate.usageRatio)} label={t('profile.storageData')} />
          </div>
          <p>
            {t('storage.used', {
              used: formatBytes(estimate.usage),
              quota: formatBytes(estimate.quota),
              pct: percent,
            })}
          </p>
        </>
      )}
      {kept.count > 0 && <p>{t('storage.mediaCache', size(kept))}</p>}
      {level && (
        <p className={styles.level} data-level={level.event}>
          {level.event && <TriangleAlert size={16} aria-hidden="true" />}
          {t(level.text)}
        </p>
      )}
      <p>{t('storage.intro')}</p>
      <p role="status">
        {notice && (notice.freed.count || !left) && (
          <>{t(notice.freed.count ? `storage.${notice.how}` : 'storage.nothing', size(notice.freed))} </>
        )}
        {left && t('storage.left', size(left))}
      </p>
      <Button busy={isCleaning && t('storage.cleaning')} onClick={() => void clean(mediaCache.clear)}>
        {t('profile.clearMediaCache')}
      </Button>
      {left && (
        <Button disabled={isCleaning} onClick={() => void cleanMore(left)}>
          {t('storage.more', size(left))}
        </Button>
      )}
      {old.count > 0 && old.count < kept.count && (
        <Button disabled={isCleaning} onClick={() => void clean(mediaCache.clearOld)}>
          {t('storage.cleanOld', size(old))}
        </Button>
      )}
      <p>{t(isPersisted ? 'storage.persisted' : 'storage.notPersisted')}</p>
      {!isPersisted && <Button onClick={() => void persist()}>{t('profile.persistBtn')}</Button>}
    </div>
  );
}
