/** The screen of the open conversation. Typing redraws only the composer, not the header or the messages. */
import { useCallback, useDeferredValue, useEffect, useMemo, useRef } from 'react';
import { useApp, useServices, useStore } from '../foundation/app';
import { normalizeDid, sameDid } from '../foundation/did';
import { useT } from '../foundation/LocaleProvider';
import type { Did, MessageId } from '../foundation/records';
import { Composer } from './composer/Composer';
import { createComposerActions } from './composer/composerActions';
import { hasKeyboard } from './composer/hasKeyboard';
import { useThreadContact } from './composer/useThreadContact';
import { FriendRequestStrip } from './FriendRequestStrip';
import { MessageList } from './list/MessageList';
import { MultiSelectBar } from './MultiSelectBar';
import { ThreadHeader } from './ThreadHeader';
import styles from './ThreadView.module.css';
import { useFileDrop } from './useFileDrop';

export function ThreadView() {
  const did = useApp((state) => state.activeContactDid);
  // The React key makes sure that the search and the selection of messages end when the user opens another thread.
  return did ? <OpenThread key={normalizeDid(did)} did={did} /> : null;
}

/**
 * The search and the selection live in the shared store, not in this component. Each records the
 * did it belongs to, and one that belongs to another thread is read here as null.
 */
function OpenThread({ did }: { did: Did }) {
  const t = useT();
  const store = useStore();
  const services = useServices();
  const { Panel } = services.features.thread;
  const query = useApp(({ threadSearch }) => (sameDid(threadSearch?.did, did) ? threadSearch!.query : null));
  // The header gets `query` at once, while the message list gets this copy, which may lag behind,
  // so a slow redraw of the list does not hold up typing in the search field.
  const shownQuery = useDeferredValue(query ?? '');
  const selected = useApp((state) => (sameDid(state.selection?.did, did) ? state.selection!.msgIds : null));
  const field = useRef<HTMLTextAreaElement>(null);
  const actions = useMemo(() => createComposerActions({ store, services }, did), [store, services, did]);

  const drop = useFileDrop(useThreadContact(did));

  // The effect only cleans up, when the thread closes or `did` changes. A search that already
  // belongs to another thread is kept.
  useEffect(
    () => () => {
      store.set('selection', null);
      store.set('threadSearch', (search) => (sameDid(search?.did, did) ? null : search));
      store.set('sendError', null);
    },
    [store, did],
  );

  const search = useCallback(
    (next: string | null) => {
      store.set('threadSearch', next === null ? null : { did, query: next });
      // The search took the focus, so closing it hands the focus back to the composer, but only if
      // `hasKeyboard()` says so.
      if (next === null && hasKeyboard()) field.current?.focus({ preventScroll: true });
    },
    [store, did],
  );
  const toggleSelect = useCallback(
    (id: MessageId) =>
      store.set('selection', (old) => {
        // Copy the set, because changing the old one in place would leave its reference the same
        // and `selected` would not redraw.
        const msgIds = new Set(old?.msgIds);
        // `delete` returns false for an id that was not in the set, so {a, b} toggled with b gives
        // {a}, and toggled again gives {a, b}.
        if (!msgIds.delete(id)) msgIds.add(id);
        // Without a selection this returns `old` unchanged, so a toggle cannot start one. Removing
        // the last id leaves an empty set, which still shows the MultiSelectBar.
        return old && { ...old, msgIds };
      }),
    [store],
  );
  const mention = useCallback(
    (name: string) => {
      actions.mention(name);
      // The ref is null while the MultiSelectBar replaces the composer, hence the `?.`.
      field.current?.focus();
    },
    [actions],
  );
  const reEdit = useCallback(
    (text: string) => {
      actions.reEdit(text);
      field.current?.focus();
    },
    [actions],
  );

  return (
    <main className={styles.thread} {...drop.handlers}>
      <ThreadHeader did={did} query={query} onQuery={search} />
      <FriendRequestStrip did={did} />
      <MessageList
        did={did}
        selectedMsgIds={selected}
        onToggleSelect={toggleSelect}
        searchQuery={shownQuery}
        onMentionPeer={mention}
        onReEdit={reEdit}
      />
      {selected ? (
        <MultiSelectBar did={did} msgIds={selected} />
      ) : (
        <Composer did={did} actions={actions} field={field} />
      )}
      {drop.isOver && <p className={styles.drop}>{t('thread.dropSend')}</p>}
      {Panel && <Panel />}
    </main>
  );
}
