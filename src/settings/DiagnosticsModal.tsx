import { Activity, Check, CircleAlert, CircleCheck, Copy, RotateCw, TriangleAlert } from 'lucide-react';
import { Component, type ReactNode, useCallback, useEffect, useState } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { type DiagnosticEvent, type MetricRecord, quorTelemetry } from '../foundation/quorTelemetry';
import { formatTag } from '../messaging/wording/timeLabels';
import { Banner, BottomSheet, Button, IconButton, SheetTitle, Tag, useCopy } from '../ui';
import styles from './DiagnosticsModal.module.css';
import { generateDiagnosticReport, getSystemSummary } from './diagnosticReport';

const MAX_SHOWN_DIAGNOSTIC_EVENTS = 15;
const COPIED_ICON_DURATION_MS = 2_000;

const readDiagnostics = () => ({
  metrics: quorTelemetry.getMetrics(),
  events: quorTelemetry.getLogs(),
  summary: getSystemSummary(),
});

/** Reads the diagnostics again after each new event, but at most once per animation frame, because many errors can occur together. */
function useDiagnostics() {
  const [now, setNow] = useState(readDiagnostics);
  const refresh = useCallback(() => setNow(readDiagnostics()), []);
  useEffect(() => {
    let frame = 0;
    const stop = quorTelemetry.subscribe(() => {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        refresh();
      });
    });
    refresh();
    return () => {
      stop();
      cancelAnimationFrame(frame);
    };
  }, [refresh]);
  return { ...now, refresh };
}

/** Shows errors and speed measurements of this device, and copies them as a report. */
export function DiagnosticsModal({ onClose }: { onClose(): void }) {
  const t = useT();
  const { metrics, events, summary, refresh } = useDiagnostics();
  const title = <SheetTitle icon={<Activity size={20} aria-hidden="true" />}>{t('diagnostics.title')}</SheetTitle>;
  const refreshButton = (
    <IconButton
      label={t('common.refresh')}
      onClick={() => {
        Haptics.light();
        refresh();
      }}
    >
      <RotateCw size={20} />
    </IconButton>
  );
  return (
    <BottomSheet title={title} actions={refreshButton} footer={<CopyReport />} tall onClose={onClose}>
      <ErrorBoundary notice={<Banner tone="danger">{t('diagnostics.failed')}</Banner>}>
        <Part title={t('diagnostics.vitalsSection')}>
          {metrics.length ? (
            <ul className={styles.cards}>
              {metrics.map((metric) => (
                <Metric key={metric.name} {...metric} />
              ))}
            </ul>
          ) : (
            <p className={styles.none}>{t('diagnostics.vitalsMeasuring')}</p>
          )}
        </Part>
        <Part title={t('diagnostics.envSection')}>
          <dl className={styles.cards}>
            <Item label={t('diagnostics.cpuCores')}>{t('diagnostics.cores', { n: summary.hardwareConcurrency })}</Item>
            <Item label={t('diagnostics.netType')}>{summary.connectionType.toUpperCase()}</Item>
            <Item label={t('diagnostics.viewport')}>
              {summary.viewport} (@{Math.round(summary.screenDpr * 100) / 100}x)
            </Item>
            <Item label={t('diagnostics.pwaMode')}>
              {t(summary.isStandalonePwa ? 'diagnostics.pwaStandalone' : 'diagnostics.pwaBrowser')}
            </Item>
          </dl>
        </Part>
        <Part title={t('diagnostics.eventsSection')}>
          {events.length ? (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: from here the arrow keys scroll
            <ol tabIndex={0} className={styles.events}>
              {events.slice(0, MAX_SHOWN_DIAGNOSTIC_EVENTS).map((event) => (
                <Event key={event.id} {...event} />
              ))}
            </ol>
          ) : (
            <p className={styles.none}>{t('diagnostics.noLogs')}</p>
          )}
        </Part>
      </ErrorBoundary>
    </BottomSheet>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className={styles.part}>
    <h3>{title}</h3>
    {children}
  </section>
);

const ratings = {
  good: { Icon: CircleCheck, text: 'diagnostics.rating_good' },
  'needs-improvement': { Icon: TriangleAlert, text: 'diagnostics.rating_needs_improvement' },
  poor: { Icon: CircleAlert, text: 'diagnostics.rating_poor' },
} as const;

function Metric({ name, value, unit, rating }: MetricRecord) {
  const t = useT();
  const { Icon, text } = ratings[rating];
  return (
    <li data-tone={rating}>
      <span>{name}</span>
      <strong>
        {value} {unit}
      </strong>
      <span className={styles.rating}>
        <Icon size={14} aria-hidden="true" /> {t(text)}
      </span>
    </li>
  );
}

const Item = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <dt>{label}</dt>
    <dd>{children}</dd>
  </div>
);

const timeText = (ms: number) =>
  new Date(ms).toLocaleTimeString(formatTag(), { hour: '2-digit', minute: '2-digit', second: '2-digit' });

function Event({ timestamp, level, category, message, meta }: DiagnosticEvent) {
  return (
    <li data-tone={level}>
      <time>{timeText(timestamp)}</time> <Tag>{category}</Tag>
      <p>{message}</p>
      {meta?.filename && (
        <code>
          {meta.filename}:{meta.lineno}:{meta.colno}
        </code>
      )}
    </li>
  );
}

function CopyReport() {
  const t = useT();
  const [isCopied, copy] = useCopy(COPIED_ICON_DURATION_MS);
  return (
    <Button variant="primary" onClick={() => copy(generateDiagnosticReport())}>
      {isCopied ? (
        <Check size={18} role="img" aria-label={t('diagnostics.copied')} />
      ) : (
        <Copy size={18} aria-hidden="true" />
      )}
      {t('diagnostics.copyReport')}
    </Button>
  );
}

/**
 * Shows a notice if the diagnostics themselves cannot be drawn. Otherwise each such error would be logged, which draws them again, in an
 * endless loop.
 */
class ErrorBoundary extends Component<{ notice: ReactNode; children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  static getDerivedStateFromError = () => ({ hasFailed: true });
  override render() {
    return this.state.hasFailed ? this.props.notice : this.props.children;
  }
}
