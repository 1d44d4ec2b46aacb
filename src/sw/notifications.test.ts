import { expect, onTestFinished, test, vi } from 'vitest';
import { callTag, type FromWorker, messageTag, type PushPayload } from '../device/workerMessages';
import { createNotifications, type NotificationsDeps } from './notifications';

const ANN = `did:quor:${'a'.repeat(32)}`;

type Options = Partial<NotificationsDeps> & {
  wake?: object;
  muted?: string[];
  locale?: 'en' | 'zh';
  stealthy?: boolean;
};

function start({
  wake = { sender_did: ANN, is_call: false, call_mode: '' },
  muted = [],
  locale = 'en',
  stealthy = false,
  ...rest
}: Options = {}) {
  type Shown = { title: string; tag: string; body?: string; close(): void };
  let shown: Shown[] = [];
  const remove = (one: Shown) => {
    shown = shown.filter((other) => other !== one);
  };
  const kept: PushPayload[] = [];
  const asked: string[] = [];
  const worker = createNotifications({
    async show(title, { tag = '', body }) {
      const one = { title, tag, body, close: () => remove(one) };
      shown = [...shown.filter((other) => other.tag !== tag), one];
    },
    shown: async () => shown,
    windows: async () => [],
    openWindow: async (address) => void asked.push(address),
    fetch: async (address) => {
      asked.push(String(address));
      return Response.json(wake);
    },
    setBadge: () => undefined,
    contacts: {
      lookupLocale: async () => locale,
      isStealthy: async () => stealthy,
      lookupGateways: async () => ['https://second.example'],
      isMutedDid: async (did) => muted.includes(did),
    },
    inbox: { add: async (payload) => void kept.push(payload) },
    ...rest,
  });
  const push = (payload: unknown) => worker.push(typeof payload === 'string' ? payload : JSON.stringify(payload));
  return {
    worker,
    push,
    kept,
    asked,
    tags: () => shown.map(({ tag }) => tag),
    texts: () => shown.map(({ body }) => body),
  };
}

type WindowOptions = { url?: string; focused?: boolean; answers?: boolean };
const appWindow = (
  told: FromWorker[],
  { url = 'https://halvex.example/?source=pwa', focused = false, answers = true }: WindowOptions = {},
) => ({
  url,
  focused,
  visibilityState: 'visible',
  focus: async () => {
    throw new Error('refused');
  },
  postMessage(message: FromWorker, ports: MessagePort[] = []) {
    told.push(message);
    if (answers) for (const port of ports) port.postMessage(true);
  },
});

test.each<[what: string, payload: unknown, options: Options, tag: string, body: string]>([
  ['a message', { w: 'w1', p: 0 }, {}, `halvex-msg-${ANN}`, 'You have a new message'],
  ['a message, in Chinese', { w: 'w1' }, { locale: 'zh' }, `halvex-msg-${ANN}`, '你有一条新消息'],
  ['an unreadable push', 'x', {}, 'halvex-msg', 'You have a new message'],
  ['a push with an invalid id', { w: 'a.b' }, {}, 'halvex-msg', 'You have a new message'],
  ['a call', { w: 'w1', c: true, m: 'video' }, {}, `halvex-call-${ANN}`, '📹 Incoming video call...'],
  [
    'a call, for a user who wants notifications to tell as little as possible',
    { w: 'w1', c: true, m: 'video' },
    { stealthy: true },
    `halvex-call-${ANN}`,
    'You have an incoming audio call',
  ],
  ['a call from an unknown person', { c: true }, {}, 'halvex-call-active', '📞 Incoming voice call...'],
  [
    'a message while the gateway is unreachable',
    { w: 'w1' },
    { fetch: async () => Promise.reject(new TypeError()) },
    'halvex-msg',
    'You have a new message',
  ],
  [
    'a message while only another gateway is reachable',
    { w: 'w1' },
    {
      fetch: async (address) =>
        String(address).startsWith('https://second.example/wake/')
          ? Response.json({ sender_did: ANN })
          : Promise.reject(new TypeError()),
    },
    `halvex-msg-${ANN}`,
    'You have a new message',
  ],
  [
    'a message, with the host’s own texts',
    { w: 'w1' },
    { buildCopy: () => ({ title: 'Tillwick', body: 'Post!' }) },
    `halvex-msg-${ANN}`,
    'Post!',
  ],
])(
  'each push shows a notification, even if the app cannot find out who has sent it: %s',
  async (_what, payload, options, tag, body) => {
    const { push, tags, texts } = start(options);
    await push(payload);
    expect([tags(), texts()]).toEqual([[tag], [body]]);
  },
);

test('a push that arrives twice causes one notification, and each further push of a ringing call causes another', async () => {
  const show = vi.fn(async () => {});
  const { push, kept } = start({ show });
  for (const p of [0, 0, 1, 2, 2]) await push({ w: 'w1', c: true, p });
  expect([show.mock.calls.length, kept]).toEqual([3, [{ w: 'w1', c: true, p: 0 }]]);
  for (let i = 0; i < 120; i++) await push({ w: `other${i}` });
  await push({ w: 'w1' });
  expect(show).toHaveBeenCalledTimes(124);
});

test('a push causes no notification if the friend is muted, or if the user is looking at the app', async () => {
  const muted = start({ muted: [ANN] });
  await muted.push({ w: 'w1' });
  expect([muted.tags(), muted.kept.length]).toEqual([[], 1]);

  const told: FromWorker[] = [];
  const open = start({ windows: async () => [appWindow(told, { focused: true })] });
  await open.push({ w: 'w1' });
  expect([open.tags(), told]).toEqual([[], [{ type: 'PUSH_WAKE_SYNC', wakeId: 'w1' }]]);
});

test('a notification is shown if the page in front is closing and does not answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const windows = [appWindow([], { focused: true, answers: false }), appWindow([])];
  const { push, tags } = start({ windows: async () => windows });
  const pushed = push({ w: 'w1' });
  await vi.advanceTimersByTimeAsync(5_000);
  await pushed;
  expect(tags()).toEqual([`halvex-msg-${ANN}`]);
});

test('reading a chat closes its notification, but not those of calls and other chats', async () => {
  const { push, worker, tags } = start();
  await push({ w: 'w1' });
  await push({ w: 'w2', c: true });
  await push({});
  await worker.closeMessages(ANN.toUpperCase());
  expect(tags()).toEqual([`halvex-call-${ANN}`, 'halvex-msg']);
  await worker.closeMessages('');
  expect(tags()).toEqual([`halvex-call-${ANN}`]);
});

test('the notification of a call does not remove the notification of a message that is just being shown', async () => {
  const shown: string[] = [];
  let isShowing = false;
  const { push } = start({
    async show(_, { tag = '' }) {
      isShowing = true;
      await new Promise((resolve) => setTimeout(resolve));
      if (isShowing) shown.push(tag);
      isShowing = false;
    },
    // Chromium loses a notification if all are listed while it is being shown.
    async shown() {
      isShowing = false;
      return [];
    },
  });
  await Promise.all([push({ w: 'message' }), push({ w: 'call', c: true })]);
  expect(shown).toEqual([messageTag(ANN), callTag(ANN)]);
});

test('a tap on a notification opens the chat in an open page, or opens a new page if there is none', async () => {
  const told: FromWorker[] = [];
  const windows = [appWindow(told, { url: 'https://halvex.example/security.html' }), appWindow(told)];
  const data = { chatWith: ANN, isCall: false };
  const close = vi.fn();
  await start({ windows: async () => windows }).worker.tap({ data, close }, '');
  expect([told, close.mock.calls.length]).toEqual([[{ type: 'OPEN_CHAT', chatWith: ANN }], 1]);

  const { worker, asked } = start({ windows: async () => windows.slice(0, 1) });
  await worker.tap({ data, close }, '');
  await worker.tap({ data: { isCall: true }, close }, 'accept');
  await worker.tap({ data: null, close }, '');
  expect(asked).toEqual([`/?source=pwa&chatWith=${encodeURIComponent(ANN)}`, '/?source=pwa&call=1', '/?source=pwa']);
});

test('the notification of a ringing call can decline the call, but the notification of an earlier call declines nothing', async () => {
  const told: FromWorker[] = [];
  const { worker } = start({ windows: async () => [appWindow(told)] });
  for (const age of [50_000, 20_000])
    await worker.tap({ data: { isCall: true, dateOfArrival: Date.now() - age }, close: () => {} }, 'decline');
  expect(told).toEqual([{ type: 'DECLINE_CALL', chatWith: '' }]);
});

test('a tap on the notification of a call opens the page in which the call rings', async () => {
  const brought: string[] = [];
  const page = (name: string, answers: boolean) => ({
    ...appWindow([], { answers }),
    focus: async () => void brought.push(name),
  });
  const { worker } = start({ windows: async () => [page('another', false), page('that rings', true)] });
  await worker.tap({ data: { isCall: true, chatWith: ANN }, close: () => {} }, '');
  await worker.tap({ data: { chatWith: ANN }, close: () => {} }, '');
  expect(brought).toEqual(['that rings', 'another']);
});
