import { CircleCheck, Cloud, Lock, LockKeyhole, MonitorSmartphone, ScrollText, Shield, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useServices } from '../foundation/app';
import { useLocale, useT } from '../foundation/LocaleProvider';
import { AUDIT_EVENTS_KEY, type AuditEvent } from '../foundation/securityAuditLog';
import { BottomSheet, Button, EmptyState, PillTabs, SheetTitle } from '../ui';
import styles from './AuditLogSheet.module.css';
import { localizeAuditText } from './localizeAuditText';

const DAYS_SHOWN_IN_SECURITY_LOG = 90;

const filters = {
  all: /^/,
  auth: /vault|app_lock|password|safety/,
  backup: /backup|export/,
  device: /device/,
};
type Filter = keyof typeof filters;

/** An entry of the security log gets the first icon whose pattern matches the entry's type. */
const icons = [
  { type: /backup/, Icon: Cloud },
  { type: /device/, Icon: MonitorSmartphone },
  { type: /vault|password/, Icon: Lock },
  { type: /app_lock/, Icon: LockKeyhole },
  { type: /safety/, Icon: CircleCheck },
  { type: /^/, Icon: Shield },
];

/** The log of security events on this device, such as backups and newly paired devices. */
export function AuditLogSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const { securityAuditLog, overlays } = useServices();
  const [events, setEvents] = useState(() => securityAuditLog.getRecent({ days: DAYS_SHOWN_IN_SECURITY_LOG }));
  const [filter, setFilter] = useState<Filter>('all');
  const shown = events.filter(({ type }) => filters[filter].test(type));

  // Empty the list when another tab deletes the security log.
  useEffect(() => {
    const onStorage = ({ key }: StorageEvent) => {
      if ((key === AUDIT_EVENTS_KEY || key === null) && !securityAuditLog.count()) setEvents([]);
    };
    addEventListener('storage', onStorage);
    return () => removeEventListener('storage', onStorage);
  }, [securityAuditLog]);

  async function clear() {
    const question = { title: t('audit.clear'), text: t('audit.confirmClear'), confirmLabel: t('audit.clear') };
    if (!(await overlays.confirm({ ...question, danger: true }))) return;
    Haptics.warning();
    securityAuditLog.clear();
    setEvents([]);
  }

  const title = <SheetTitle icon={<ScrollText size={20} aria-hidden="true" />}>{t('audit.title')}</SheetTitle>;
  return (
    <BottomSheet
      title={title}
      second={t('audit.subtitle')}
      tall
      flush
      footer={
        events.length > 0 && (
          <Button onClick={() => void clear()}>
            <Trash2 size={18} aria-hidden="true" /> {t('audit.clear')}
          </Button>
        )
      }
      onClose={onClose}
    >
      <PillTabs
        label={t('audit.title')}
        tabs={[
          { id: 'all', label: t('common.all') },
          { id: 'auth', label: t('audit.filterAuth') },
          { id: 'backup', label: t('audit.filterBackup') },
          { id: 'device', label: t('audit.filterDevice') },
        ]}
        active={filter}
        onSelect={(next) => {
          Haptics.light();
          setFilter(next);
        }}
      />
      {shown.length ? (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: from here the arrow keys scroll
        <ul tabIndex={0} className={styles.events}>
          {shown.map((event) => (
            <Event key={event.id} {...event} />
          ))}
        </ul>
      ) : (
        <EmptyState icon={<ScrollText size={30} />} title={t('audit.empty')} />
      )}
    </BottomSheet>
  );
}

const twoDigits = (n: number) => String(n).padStart(2, '0');

/** The time of a security event in the user's time zone, such as "02-03 09:05". */
function timeText(ms: number): string {
  const date = new Date(ms);
  const [month, day, hour, minute] = [date.getMonth() + 1, date.getDate(), date.getHours(), date.getMinutes()];
  return `${twoDigits(month)}-${twoDigits(day)} ${twoDigits(hour)}:${twoDigits(minute)}`;
}

function Event({ type, timestamp, summary, detail }: AuditEvent) {
  const { locale } = useLocale();
  const { Icon } = icons.find((icon) => icon.type.test(type))!;
  return (
    <li>
      <Icon size={20} aria-hidden="true" />
      <p>
        <strong>{localizeAuditText(summary, locale)}</strong>
        <time dateTime={new Date(timestamp).toISOString()}>{timeText(timestamp)}</time>
        {detail && <span>{localizeAuditText(detail, locale)}</span>}
      </p>
    </li>
  );
}
