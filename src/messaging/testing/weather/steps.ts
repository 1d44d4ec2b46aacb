/** The steps of a random simulation: what users do, and what goes wrong around them. */
import { vi } from 'vitest';
import type { Chance } from '../../../crypto/core/testing/chance';
import type { ChatMessage, Did } from '../../../foundation/records';
import { isFilePending, plainTextOf } from '../../../protocol/messageContent';
import { sharedIdOf } from '../../messageReducers';
import type { Gateway } from './gateway';
import { inPage } from './pages';
import { type Person, sleep, type Tab } from './person';
import type { App } from './tab';
import { bodyOf, type Texts } from './writtenMessages';

const [HOUR_MS, DAY_MS] = [3_600_000, 86_400_000];
/**
 * How long all devices sleep in some steps of a simulation. Edits that wait to be sent come too late after that. But messages that were
 * sent before, and reach the gateway only afterwards, keep their place in the chat.
 */
const SIMULATED_SHORT_SLEEP_OF_ALL_DEVICES_MS = 180_000;

export type World = {
  all: readonly Person[];
  gateway: Gateway;
  texts: Texts;
  /**
   * The conversation in which this person writes: the group of all simulated users, or the chat with the other user if there are only two.
   */
  placeOf(person: Person): Did;
};
export type Context = World & { person: Person; tab: Tab; chance: Chance };
type Step = (context: Context) => unknown;
export type Steps = readonly [weight: number, name: string, Step][];

type User = Context & { app: App; did: Did; rows: readonly ChatMessage[] };
/** Calls `act` in the simulated browser tab, as when its user does something there. */
export const use = (context: Context, act: (user: User) => unknown): unknown => {
  const { app, page } = context.tab as Required<Tab>;
  const did = context.placeOf(context.person);
  return inPage(page, () => {
    app.services.otherDevice.touched();
    return act({ ...context, app, did, rows: app.thread(did) });
  });
};
const user =
  (act: (user: User) => unknown): Step =>
  (context) =>
    use(context, act);

const isOwn = ({ isSelf, status, recalled }: ChatMessage) => isSelf && status !== 'failed' && !recalled;

/**
 * Users only react and reply to files that were uploaded. Otherwise such a file keeps its id, although later messages were sent before it,
 * and receipts for those cover it by mistake.
 */
const isSent = (row: ChatMessage) => !row.recalled && !isFilePending(row);
const isOwnText = (row: ChatMessage) => isOwn(row) && plainTextOf(row) !== undefined;

export const write = ({ person, texts, app, did }: User, more = {}) => {
  const body = texts.next(person.name);
  return texts.promised(body, app.services.messageSender.send(did, { body, ...more }));
};

export function read({ app: { store, services }, did }: User) {
  store.together(() => {
    store.set('activeContactDid', did);
    store.set('inThread', true);
  });
  services.unread.clear(did);
  services.unread.maybeSendReceiptForThread(did);
}

export const EVERYDAY_STEPS: Steps = [
  [30, 'writes', user(write)],
  [
    8,
    'sends a file',
    user(({ person, app, did, texts }) => {
      const name = texts.next(person.name);
      const sending = app.services.attachments.send(did, [new File(['…'], name, { type: 'text/plain' })]);
      const outcome = sending.then((isStored) => (isStored ? 'sent' : 'failed'));
      return texts.promised(name, outcome);
    }),
  ],
  [
    10,
    'edits',
    user(({ person, app, did, rows, texts }) => {
      const row = rows.findLast(isOwnText);
      if (!row) return;
      texts.changed(bodyOf(row), person.name);
      return app.services.messageActions.sendEdit(did, row.id, `${bodyOf(row)}~`);
    }),
  ],
  [
    9,
    'unsends',
    user(({ person, app, did, rows, texts }) => {
      const row = rows.findLast(isOwn);
      if (!row) return;
      texts.changed(bodyOf(row), person.name);
      texts.unsent(bodyOf(row));
      return app.services.messageActions.sendRecall(did, row);
    }),
  ],
  [
    4,
    'edits and unsends without a line',
    async (context) => {
      const { person, tab, texts, chance } = context;
      person.setConnection('cut');
      const cutAt = person.connectionChangedAt();
      // Wait until all tabs know that the phone is offline.
      await sleep(500);
      const act = user(async ({ app, did, rows }) => {
        const row = rows.findLast(isOwnText);
        if (!row) return;
        const words = `${bodyOf(row)}!${Date.now()}`;
        texts.changed(words, person.name);
        texts.unsent(words);
        await app.services.messageActions.sendEdit(did, row.id, words);
        const edited = app.thread(did).find(({ id }) => id === row.id);
        // The user may have deleted the message while the edit was being sent.
        if (!edited) return;
        await app.services.messageActions.sendRecall(did, edited);
        // If the phone's clock is ahead, the app may believe that it is too late to unsend the message.
        const isUnsent = app.thread(did).some(({ id, recalled }) => id === row.id && recalled);
        if (isUnsent && person.connectionChangedAt() === cutAt) texts.unsentOffline(words);
      });
      if (person.tabs.includes(tab)) void act(context);
      await sleep(500 + chance.below(2_000));
      person.setConnection('good');
    },
  ],
  [
    8,
    'reacts',
    user(({ person, app, did, rows, chance, texts }) => {
      const emoji = chance.pick(['👍', '❤️']);
      const row = rows.findLast((one) => isSent(one) && one.status !== 'failed');
      if (!row) return;
      texts.changed(bodyOf(row), person.name);
      return app.services.messageActions.sendReaction(did, row.id, emoji);
    }),
  ],
  [
    8,
    'answers',
    user((me) => {
      const row = me.rows.findLast(isSent);
      if (!row) return;
      const name = { msgId: sharedIdOf(row), author: row.senderDid };
      return write(me, { reply: me.app.services.messageActions.quote(me.did, name) });
    }),
  ],
  [
    4,
    'sets a timer',
    user(({ app, did, chance }) => app.services.peerSignals.sendExpireSetting(did, chance.pick([0, 30, 30]))),
  ],
  [
    4,
    'writes for later',
    user(({ person, texts, app, did, chance }) => {
      // Schedule no message while the phone's clock is ahead: if the clock were corrected, the message would wait for hours or days.
      if (person.isClockAhead()) return;
      const body = texts.next(person.name);
      const at = Date.now() + chance.below(8_000);
      return texts.promised(body, app.services.scheduledMessages.schedule(did, body, at));
    }),
  ],
  [8, 'reads', user(read)],
  [4, 'leaves the chat', user(({ app }) => app.store.set('inThread', false))],
  [
    3,
    'deletes',
    user(({ person, app, did, rows, chance, texts }) => {
      const there = rows.filter(({ recalled }) => !recalled);
      if (!there.length) return;
      const row = chance.pick(there);
      texts.deleted(bodyOf(row), person.name);
      app.services.messageActions.batchDeleteMessages(did, [row.id]);
    }),
  ],
  [
    3,
    'sends again what failed',
    user(({ app: { store, services }, did, rows }) => {
      const row = rows.find(({ isSelf, status, recalled }) => isSelf && status === 'failed' && !recalled);
      if (!row) return;
      store.set('activeContactDid', did);
      return services.messageSender.handleResend(row);
    }),
  ],
  [
    8,
    'has no line',
    async ({ person, chance }) => {
      person.setConnection(chance.pick(['cut', 'dead']));
      await sleep(chance.below(4_000));
      person.setConnection('good');
    },
  ],
  [
    4,
    'meets a killed gateway',
    ({ all, gateway }) => {
      gateway.kill();
      for (const person of all) if (person.isOnline()) person.reconnect();
    },
  ],
  [5, 'opens a tab', ({ person }) => person.tabs.length < 3 && person.open()],
  [
    8,
    'closes a tab',
    ({ person, tab }) => {
      void inPage(tab.page, () => tab.app!.services.stateSaver.save());
      return person.close(tab);
    },
  ],
  [3, 'has a tab that crashes', ({ person, tab }) => person.close(tab)],
  [3, 'has a full disk', ({ person }) => person.fillDisk()],
  [
    3,
    'begins a new session',
    user(({ app, all, person, chance }) => {
      const friend = chance.pick(all.filter((one) => one !== person));
      return app.services.sessionRecovery.renewSession(friend.did, 'manual');
    }),
  ],
  [
    2,
    'sleeps, as all do',
    ({ all, gateway, texts, chance }) => {
      const ms = chance.pick([SIMULATED_SHORT_SLEEP_OF_ALL_DEVICES_MS, DAY_MS / 3]);
      for (const { setConnection: setLine } of all) setLine('dead');
      vi.setSystemTime(Date.now() + ms);
      gateway.passed(ms);
      texts.slept(ms);
      for (const { setConnection: setLine } of all) setLine('good');
    },
  ],
];

export const FORGETFUL_GATEWAY_STEPS: Steps = [
  [4, 'meets a gateway that makes a copy', ({ gateway }) => gateway.backUp()],
  [
    3,
    'meets a gateway that was put back',
    ({ all, gateway }) => {
      gateway.restore();
      for (const person of all) if (person.isOnline()) person.reconnect();
    },
  ],
  [3, 'meets a gateway that forgets what it took', ({ gateway }) => gateway.forget()],
  [
    6,
    'loses mail',
    async ({ person, gateway, chance }) => {
      person.setConnection('cut');
      await sleep(500 + chance.below(6_000));
      gateway.lose(person.did, chance);
      person.setConnection('good');
    },
  ],
];

export const NEW_PHONE_STEPS: Steps = [
  [
    3,
    'loses the phone, and gets another one',
    async ({ person, texts, chance }) => {
      const withChats = chance.below(2) > 0;
      texts.movedBy(person.name, withChats);
      await person.changePhone(withChats, chance.below(4_000));
    },
  ],
];

const SIMULATED_CLOCK_ERRORS_OF_GATEWAY_AND_PHONES_MS = [0, 0, HOUR_MS, -HOUR_MS, 3 * DAY_MS, -3 * DAY_MS];
export const GATEWAY_CLOCK_STEPS: Steps = [
  [
    4,
    "meets a jump of the gateway's clock",
    ({ all, gateway, chance }) => {
      gateway.setClock(chance.pick(SIMULATED_CLOCK_ERRORS_OF_GATEWAY_AND_PHONES_MS));
      for (const person of all) if (person.isOnline()) person.reconnect();
    },
  ],
];
export const PHONE_CLOCK_STEPS: Steps = [
  [
    3,
    'sets the clock of the phone',
    ({ person, chance }) =>
      person.setClock(chance.pick([...SIMULATED_CLOCK_ERRORS_OF_GATEWAY_AND_PHONES_MS, 400_000, -400_000])),
  ],
];
