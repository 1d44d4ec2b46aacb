/**
 * Keeps some performance metrics and the latest events in memory, which help to find faults. People paste them in public, so they must
 * never contain anything private.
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

const MAX_EVENTS_IN_DIAGNOSTIC_LOG = 35;
const MAX_DIAGNOSTIC_EVENT_TEXT_LENGTH = 200;

/** Finds the file name in the URL of a script. Other URLs are removed completely, because they could be invitations. */
const SCRIPT_URL_PATTERN = /^[^?#]*\/([\w.-]+\.(?:[cm]?[jt]sx?|css|wasm))(?:[?#][^:]*)?((?::\d+)*)$/;
const QUOTATION_MARKS = '"\'`“”‘’„«»「」『』';
const PRIVATE_TEXT_IN_ERROR_MESSAGES_PATTERN = new RegExp(
  [
    `[${QUOTATION_MARKS}].*[${QUOTATION_MARKS}]`,
    // URLs, DIDs, handles, and long texts that may be keys, count as private.
    `\\b\\w[\\w+.-]{0,20}://[^\\s${QUOTATION_MARKS})]+`,
    '\\bdid:[\\w:.%-]+',
    '@\\w[\\w.-]*',
    '[\\w+/=-]{16,}',
  ].join('|'),
  'gis',
);
/**
 * Matches names in code, such as "sendMessage", because they consist of words. Encryption keys are random characters, so they do not match.
 */
const HARMLESS_CODE_IDENTIFIER_PATTERN = /^(?![a-f]+$)(?:[A-Z]?[a-z]{2,}|[A-Z]{2,}|_)+$/;

/**
 * Removes private data from an error message, which may quote messages, recovery words or invitations. Names in code, error codes and
 * positions stay, because they help to find the fault.
 */
export const withoutPrivate = (text: string): string =>
  text
    .replace(PRIVATE_TEXT_IN_ERROR_MESSAGES_PATTERN, (found) => {
      const [, script, position = ''] = SCRIPT_URL_PATTERN.exec(found) ?? [];
      return script ? script + position : HARMLESS_CODE_IDENTIFIER_PATTERN.test(found) ? found : '…';
    })
    .slice(0, MAX_DIAGNOSTIC_EVENT_TEXT_LENGTH);

/** The message of an error, with its type unless that is just "Error". */
function describeError(error: unknown): string {
  if (error instanceof Error) return error.name === 'Error' ? error.message : `${error.name}: ${error.message}`;
  try {
    return String(error);
  } catch {
    // Some values that can be thrown cannot be converted to text.
    return typeof error;
  }
}

/**
 * The file and line where an error was thrown, from its stack. The browser's own events have no position for rejected promises, and
 * sometimes give the page instead of the script.
 */
function errorPosition(error: unknown): DiagnosticMeta | undefined {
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
        // An error in a listener must not break the code that logs.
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
    logs = [meta ? { ...event, meta: Object.fromEntries(clean) } : event, ...logs].slice(
      0,
      MAX_EVENTS_IN_DIAGNOSTIC_LOG,
    );
    notify();
  }

  /**
   * Calls `tell` for all performance entries of a type, including earlier ones. Never calls it in browsers that do not measure this type.
   */
  function observe<E extends PerformanceEntry>(type: string, tell: (entries: readonly E[]) => void): void {
    try {
      const observer = new page.PerformanceObserver!((list) => tell(list.getEntries() as E[]));
      observer.observe({ type, buffered: true });
    } catch {
      // The browser does not support this measurement, and nothing depends on it.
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
    /** Starts to record errors and metrics. Called once, before any screen runs. */
    init(): void {
      if (isInitialized) return;
      isInitialized = true;
      log('system', 'info', 'QuorTelemetry engine initialized');
      measurePage();
      page.addEventListener('error', ({ error, message, filename, lineno, colno }) => {
        const text = error ? describeError(error) : String(message).replace(/^Uncaught:? /, '');
        log('system', 'error', `Uncaught: ${text}`, errorPosition(error) ?? { filename, lineno, colno });
      });
      page.addEventListener('unhandledrejection', ({ reason }) =>
        log('system', 'warn', `Unhandled Promise Rejection: ${describeError(reason)}`, errorPosition(reason)),
      );
    },
    recordMetric,
    log,
    notify,
    /** All performance metrics, in the order in which they were first recorded. */
    getMetrics: (): MetricRecord[] => [...metrics.values()],
    /** The latest events of the diagnostic log, with the newest first. */
    getLogs: (): DiagnosticEvent[] => [...logs],
    /** Calls `listener` after each new event in the log and each new metric. Returns a function that unsubscribes. */
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export type QuorTelemetry = ReturnType<typeof createQuorTelemetry>;
export const quorTelemetry: QuorTelemetry = createQuorTelemetry({ page: globalThis, now: () => Date.now() });
