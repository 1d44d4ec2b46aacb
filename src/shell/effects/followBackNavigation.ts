/**
 * Makes Back close what was opened last: a sheet, the conversation, the archive. Each of them is an entry in the browser's history, so
 * Back leaves the app only when nothing is open. During a call, Back first shows the call again, because leaving the page would end it.
 * Forward opens the conversation again.
 */

import { showCallOrMeeting } from '../../calls/showCallOrMeeting';
import { nativeBridge } from '../../device/nativeBridge';
import type { App, AppState } from '../../foundation/app';
import { readFields, readWhole } from '../../foundation/readers';
import { watch } from '../../foundation/watch';
import { findContact } from '../../messaging/contactList';

const OPEN_SHEET_AND_CHAT_COUNT_BROWSER_HISTORY_KEY = 'hvDepthV1';
const IS_CHAT_ON_TOP_BROWSER_HISTORY_KEY = 'hvThreadV1';
/** Stored with an entry of the browser's history: how many sheets, chats and calls were open, and whether the chat was on top of them. */
type Entry = { depth: number; isThread: boolean };

function here(): Entry {
  const fields = readFields(history.state) ?? {};
  return {
    depth: readWhole(fields[OPEN_SHEET_AND_CHAT_COUNT_BROWSER_HISTORY_KEY]) ?? 0,
    isThread: fields[IS_CHAT_ON_TOP_BROWSER_HISTORY_KEY] === true,
  };
}

const isCalled = ({ callUi, meetingUi }: Readonly<AppState>): boolean => Boolean(callUi || meetingUi);

export function followBackNavigation({ store, services }: App): () => void {
  const { layers } = services.overlays;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** True after this code has called `history.go`, until the browser has gone back. */
  let isGoing = false;

  const openNow = (): Entry => {
    const { inThread, showArchived } = store.get();
    const depth = layers.depth();
    return {
      depth: depth + Number(inThread) + Number(showArchived) + Number(isCalled(store.get())),
      isThread: inThread && !depth,
    };
  };

  function settle() {
    const { depth, isThread } = openNow();
    const entry = here();
    if (isGoing || (entry.depth === depth && entry.isThread === isThread)) return;
    if (entry.depth > depth) {
      isGoing = true;
      history.go(depth - entry.depth);
      return;
    }
    const state = (depth: number, isThread: boolean) => ({
      [OPEN_SHEET_AND_CHAT_COUNT_BROWSER_HISTORY_KEY]: depth,
      [IS_CHAT_ON_TOP_BROWSER_HISTORY_KEY]: isThread,
    });
    try {
      if (entry.depth === depth) history.replaceState(state(depth, isThread), '');
      for (let next = entry.depth + 1; next <= depth; next++)
        history.pushState(state(next, isThread && next === depth), '');
    } catch {
      // Some browsers refuse new history entries if too many are added in a short time. Then Back leaves the app too early, but nothing is
      // lost.
    }
  }
  /** Updates the browser's history after a tap is complete, because one tap may close one sheet and open another. */
  function settleSoon() {
    clearTimeout(timer);
    timer = setTimeout(settle);
  }

  function closeLast() {
    if (layers.isCovering()) services.overlays.closeTop();
    else if (store.get().inThread) services.threads.exitThreadView();
    else if (store.get().showArchived) store.set('showArchived', false);
    else if (!showCallOrMeeting(store, 'call')) showCallOrMeeting(store, 'meeting');
  }

  function follow() {
    const { activeContactDid, contacts, inThread } = store.get();
    const entry = here();
    if (isGoing) isGoing = false;
    else if (entry.depth < openNow().depth) closeLast();
    else if (entry.isThread && !inThread && findContact(contacts, activeContactDid))
      services.threads.openThread(activeContactDid);
    settleSoon();
  }

  addEventListener('popstate', follow);
  const stops = [
    watch(store, (state) => state.inThread, settleSoon),
    watch(store, (state) => state.showArchived, settleSoon),
    watch(store, isCalled, settleSoon),
    layers.subscribe(settleSoon),
    nativeBridge.listen('App', 'backButton', () => {
      if (!services.overlays.closeTop() && store.get().inThread) services.threads.exitThreadView();
    }),
  ];
  return () => {
    removeEventListener('popstate', follow);
    clearTimeout(timer);
    for (const stop of stops) stop();
  };
}
