/** A message list with a store of its own, for tests, benchmarks and development pages. Its services do nothing but record their calls. */
import { type ReactNode, useState } from 'react';
import { assistant } from '../../assistant';
import { AppContext, type AppState, createStore, type Services, type Store } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did, MessageId } from '../../foundation/records';
import { files } from '../../messaging/files';
import type { MessageName } from '../../messaging/messageReducers';
import { emptyMessagingState } from '../../messaging/state';
import { emptyViewState } from '../../shell/state/viewState';
import { createOverlays, createShownMedia, OverlayRoot } from '../../ui';
import { MessageList, type MessageListProps } from '../list/MessageList';

export const ME = `did:quor:${'a1'.repeat(16)}`;
export const BEA = `did:quor:${'b2'.repeat(16)}`;
export const CAL = `did:quor:${'c3'.repeat(16)}`;
export const GROUP_DID = `did:quor:group:${'d4'.repeat(8)}`;

export const message = (id: MessageId, text: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  sender: '',
  senderDid: more.isSelf ? ME : BEA,
  text,
  time: new Date(id).toTimeString().slice(0, 5),
  isSelf: false,
  ...(more.isSelf && { status: 'read' }),
  ...more,
});

export type Call = [operation: string, ...args: unknown[]];

export function createThreadFixture(state: Partial<AppState>) {
  const calls: Call[] = [];
  const record =
    (operation: string) =>
    (...args: unknown[]) =>
      void calls.push([operation, ...args]);
  const store = createStore({
    ...emptyMessagingState,
    ...emptyViewState,
    ...files.state(),
    ...assistant.state(),
    openSheets: [],
    myIdentity: { did: ME, nickname: 'Lin', createdAt: 0 },
    contacts: [
      { did: BEA, name: 'Beatrice' },
      { did: CAL, name: '林小雨', remark: '小雨' },
      { did: GROUP_DID, name: 'Weekend 周末徒步', isGroup: true, memberDids: [ME, BEA, CAL] },
    ],
    ...state,
  } as AppState) as Store;
  const services = {
    overlays: createOverlays(),
    shownMedia: createShownMedia({ load: () => new Promise(() => {}) }),
    features: { bodies: {}, thread: {} },
    session: null,
    messageSender: { handleSend: record('send'), handleResend: record('resend') },
    messageActions: {
      sendReaction: record('react'),
      quickReactOnBubble: ({ id }: ChatMessage) => calls.push(['quickReact', id]),
      beginReplyToMsg: ({ id }: ChatMessage) => calls.push(['reply', id]),
      openMessageMenu: ({ id }: ChatMessage) => calls.push(['menu', id]),
      jumpToMessage: ({ msgId }: MessageName) => store.set('focusMsgId', msgId),
    },
  } as unknown as Services;
  return { store, services, calls, record };
}

type Props = Partial<MessageListProps> & {
  fixture: ReturnType<typeof createThreadFixture>;
  did: Did;
  header?: ReactNode;
  footer?: ReactNode;
};

export function ThreadFixture({ fixture: { store, services, record }, header, footer, ...list }: Props) {
  const [selected, setSelected] = useState<ReadonlySet<MessageId>>(new Set());
  const toggle = (id: MessageId) =>
    setSelected((old) => new Set(old.has(id) ? [...old].filter((other) => other !== id) : [...old, id]));
  return (
    <AppContext value={{ store, services }}>
      <LocaleProvider>
        <OverlayRoot overlays={services.overlays}>
          {header}
          <MessageList
            selectedMsgIds={null}
            onToggleSelect={toggle}
            onMentionPeer={record('mention')}
            onReEdit={record('reEdit')}
            {...list}
            {...(list.selectedMsgIds && { selectedMsgIds: selected })}
          />
          {footer}
        </OverlayRoot>
      </LocaleProvider>
    </AppContext>
  );
}
