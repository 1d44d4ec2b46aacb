/**
 * What helps to find a fault, kept in memory only: a few measures of the page and its latest events. People paste it in public,
 * so nothing that is private ever gets in.
 */

export type MetricRating = 'good' | 'needs-improvement' | 'poor';
export type MetricThresholds = { good: number; poor: number };
export type MetricRecord = {
  name: string;
  value: number;
  rating: MetricRating;
  timestamp: number;
  unit: string;
  details?: unknown;
};
export type DiagnosticEvent = {
  id: string;
  timestamp: number;
  level: 'info' | 'warn' | 'error';
  category: 'system' | 'web-vital';
  message: string;
  meta?: DiagnosticMeta;
};
export type DiagnosticMeta = Readonly<Record<string, string | number | undefined>>;

const MAX_LOGS = 35;
const MAX_TEXT = 200;

/** The last name in an address, when it is that of a script: anything else may be an invitation. */
const SCRIPT_NAME = /^[^?#]*\/([\w.-]+\.(?:[cm]?[jt]sx?|css|wasm))(?:[?#][^:]*)?((?::\d+)*)$/;
const MARKS = '"\'`“”‘’„«»「」『』';
const PRIVATE = new RegExp(
  [
    `[${MARKS}].*[${MARKS}]`,
    // Addresses, DIDs, handles, and what may be a key.
    `\\b\\w[\\w+.-]{0,20}://[^\\s${MARKS})]+`,
    '\\bdid:[\\w:.%-]+',
    '@\\w[\\w.-]*',
    '[\\w+/=-]{16,}',
  ].join('|'),
  'gis',
);
/** Names in the code are made of words; keys are not. */
const IS_NAME = /^(?![a-f]+$)(?:[A-Z]?[a-z]{2,}|[A-Z]{2,}|_)+$/;

/**
 * Errors quote whatever they failed on: messages, recovery words, invitations. What finds the fault stays: names in the code,
 * error codes, positions.
 */
export const withoutPrivate = (text: string): string =>
  text
    .replace(PRIVATE, (found) => {
      const [, script, position = ''] = SCRIPT_NAME.exec(found) ?? [];
      return script ? script + position : IS_NAME.test(found) ? found : '…';
    })
    .slice(0, MAX_TEXT);

/** An error says its kind unless that says nothing. */
function sayError(error: unknown): string {
  if (error instanceof Error) return error.name === 'Error' ? error.message : `${error.name}: ${error.message}`;
  try {
    return String(error);
  } catch {
    // Not everything that can be thrown can be read.
    return typeof error;
  }
}

/** Where it began: the event of a rejection does not say, and that of an error names the page for whatever came without a file. */
function placeOf(error: unknown): DiagnosticMeta | undefined {
  const place = error instanceof Error && /(\w+:\/\/[^\s()]+):(\d+):(\d+)\)?$/m.exec(error.stack ?? '');
  return place ? { filename: place[1], lineno: Number(place[2]), colno: Number(place[3]) } : undefined;
}

type Page = Pick<typeof globalThis, 'addEventListener' | 'performance'> & {
  PerformanceObserver?: typeof PerformanceObserver;
};

export function createQuorTelemetry({ page, now }: { page: Page; now(): number }) {
  const metrics = new Map<string, MetricRecord>();
  const listeners = new Set<() => void>();
  let logs: readonly DiagnosticEvent[] = [];
  let isInitialized = false;

  function notify(): void {
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch {
        // Whoever measures or logs must not fail by whoever looks on.
      }
    }
  }

  function recordMetric(
    name: string,
    value: number,
    unit: string,
    thresholds?: MetricThresholds,
    details?: unknown,
  ): void {
    const { good, poor } = thresholds ?? { good: value, poor: value };
    const rating = value > poor ? 'poor' : value > good ? 'needs-improvement' : 'good';
    metrics.set(name, { name, value, rating, timestamp: now(), unit, details });
    notify();
  }

  function log(
    category: DiagnosticEvent['category'],
    level: DiagnosticEvent['level'],
    message: string,
    meta?: DiagnosticMeta,
  ): void {
    const timestamp = now();
    const id = `diag_${timestamp}_${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
    const clean = Object.entries(meta ?? {}).map(([key, value]) => [
      key,
      typeof value === 'string' ? withoutPrivate(value) : value,
    ]);
    const event = { id, timestamp, level, category, message: withoutPrivate(message) };
    logs = [meta ? { ...event, meta: Object.fromEntries(clean) } : event, ...logs].slice(0, MAX_LOGS);
    notify();
  }

  /** Also what was there before. Browsers that do not measure it just never tell. */
  function observe<E extends PerformanceEntry>(type: string, tell: (entries: readonly E[]) => void): void {
    try {
      const observer = new page.PerformanceObserver!((list) => tell(list.getEntries() as E[]));
      observer.observe({ type, buffered: true });
    } catch {
      // Nothing depends on it.
    }
  }

  function measurePage(): void {
    const [navigation] = page.performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
    if (navigation) {
      const ms = Math.max(0, Math.round(navigation.responseStart - navigation.requestStart));
      recordMetric('TTFB', ms, 'ms', { good: 800, poor: 1_800 });
    }
    observe('paint', (entries) => {
      const entry = entries.find(({ name }) => name === 'first-contentful-paint');
      if (entry) recordMetric('FCP', Math.round(entry.startTime), 'ms', { good: 1_800, poor: 3_000 });
    });
    observe('largest-contentful-paint', (entries) => {
      const ms = Math.round(entries.at(-1)!.startTime);
      recordMetric('LCP', ms, 'ms', { good: 2_500, poor: 4_000 });
      log('web-vital', 'info', `LCP updated: ${ms}ms`);
    });
    let shifted = 0;
    observe<PerformanceEntry & { hadRecentInput: boolean; value?: number }>('layout-shift', (entries) => {
      for (const { hadRecentInput, value = 0 } of entries) {
        if (hadRecentInput) continue;
        shifted += value;
        recordMetric('CLS', Math.round(shifted * 1_000) / 1_000, 'score', { good: 0.1, poor: 0.25 });
      }
    });
    observe<PerformanceEventTiming>('first-input', ([entry]) => {
      const ms = Math.round(entry!.processingStart - entry!.startTime);
      recordMetric('INP', ms, 'ms', { good: 200, poor: 500 });
      log('web-vital', 'info', `INP / Interaction latency: ${ms}ms`);
    });
  }

  return {
    /** Once, before any screen runs. */
    init(): void {
      if (isInitialized) return;
      isInitialized = true;
      log('system', 'info', 'QuorTelemetry engine initialized');
      measurePage();
      page.addEventListener('error', ({ error, message, filename, lineno, colno }) => {
        const text = error ? sayError(error) : String(message).replace(/^Uncaught:? /, '');
        log('system', 'error', `Uncaught: ${text}`, placeOf(error) ?? { filename, lineno, colno });
      });
      page.addEventListener('unhandledrejection', ({ reason }) =>
        log('system', 'warn', `Unhandled Promise Rejection: ${sayError(reason)}`, placeOf(reason)),
      );
    },
    recordMetric,
    log,
    notify,
    /** In the order in which they were first recorded. */
    getMetrics: (): MetricRecord[] => [...metrics.values()],
    /** The newest first. */
    getLogs: (): DiagnosticEvent[] => [...logs],
    /** Returns the undo. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export type QuorTelemetry = ReturnType<typeof createQuorTelemetry>;
export const quorTelemetry: QuorTelemetry = createQuorTelemetry({ page: globalThis, now: () => Date.now() });
