/**
 * Looks up the names of group members who are not friends, when they appear on the screen: first on this device, then in the gateway's
 * directory.
 */
import type { App, AppState } from '../foundation/app';
import { isPersonDid, normalizeDid, sameDid } from '../foundation/did';
import { entryOf } from '../foundation/entryOf';
import type { Did } from '../foundation/records';
import { watch } from '../foundation/watch';
import { findContact, findGroup } from '../messaging/contactList';
import { messagesOf } from '../messaging/conversations';

/** Looks up at most 200 names a minute. The gateway answers 300 lookups a minute, and other parts of the app need some of them. */
const GROUP_MEMBER_NAMES_LOOKED_UP_PER_BATCH = 20;
const GROUP_MEMBER_NAME_LOOKUP_BATCH_INTERVAL_MS = 6_000;
const MIN_DELAY_BEFORE_RETRYING_MEMBER_NAME_LOOKUP_MS = 60_000;

/**
 * The people whose names may be on the screen: the last writer in each group of the chat list, and everybody in the groups that are open.
 */
function inView({ groups, conversations, inThread, activeContactDid, openSheets }: AppState): Did[] {
  const open = openSheets.flatMap(({ about }) => ('groupId' in about ? String(about.groupId) : []));
  if (inThread) open.push(activeContactDid);
  return [
    ...groups.map(({ id }) => messagesOf(conversations, id).at(-1)?.senderDid ?? ''),
    ...open.flatMap((did) => {
      const group = findGroup(groups, did);
      if (!group) return [];
      const speakers = messagesOf(conversations, did).map(({ senderDid }) => senderDid);
      return [...new Set(speakers.reverse()), ...group.members];
    }),
  ];
}

export function nameStrangers({ store, services }: App): () => void {
  const remembered = new Set<Did>();
  const asked = new Set<Did>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const unknown = (state: AppState) =>
    [...new Set(inView(state).map(normalizeDid))].filter(
      (did) =>
        isPersonDid(did) &&
        !asked.has(did) &&
        !sameDid(did, state.myIdentity?.did) &&
        !findContact(state.contacts, did),
    );

  const take = (found: readonly (readonly [Did, string | undefined])[]) => {
    const named = found.filter((entry): entry is [Did, string] => Boolean(entry[1]?.trim()));
    if (named.length) store.set('nicknames', (old) => ({ ...old, ...Object.fromEntries(named) }));
  };

  /** Shows the names that this device has looked up before. This also works offline. */
  function remember(): void {
    const dids = unknown(store.get()).filter((did) => !remembered.has(did));
    if (!dids.length) return;
    const { byDid, profiles } = services.quorIdService.loadRegistry();
    const known = dids.flatMap((did) => {
      const profile = entryOf(profiles, entryOf(byDid, did) ?? '');
      return profile ? [[did, profile.nickname] as const] : [];
    });
    for (const did of dids) remembered.add(did);
    for (const [did] of known) asked.add(did);
    take(known);
  }

  /** Looks up a person's name. If that fails, the app can look it up again after a minute. */
  async function nameOf(did: Did): Promise<string | undefined> {
    try {
      return (await services.quorIdService.handleOf(did))?.nickname;
    } catch {
      setTimeout(() => asked.delete(did), MIN_DELAY_BEFORE_RETRYING_MEMBER_NAME_LOOKUP_MS);
      return undefined;
    }
  }

  async function askForSome(): Promise<void> {
    const state = store.get();
    if (timer || state.gatewayStatus !== 'ok') return;
    const dids = unknown(state).slice(0, GROUP_MEMBER_NAMES_LOOKED_UP_PER_BATCH);
    if (!dids.length) return;
    timer = setTimeout(() => {
      timer = undefined;
      void askForSome();
    }, GROUP_MEMBER_NAME_LOOKUP_BATCH_INTERVAL_MS);
    for (const did of dids) asked.add(did);
    take(await Promise.all(dids.map(async (did) => [did, await nameOf(did)] as const)));
  }

  const look = () => {
    remember();
    void askForSome();
  };
  const undo = [
    watch(store, (state) => state.groups, look),
    watch(store, (state) => state.conversations, look),
    watch(store, (state) => state.gatewayStatus, look),
    watch(store, (state) => state.openSheets, look),
    watch(store, (state) => (state.inThread ? state.activeContactDid : ''), look),
  ];
  return () => {
    clearTimeout(timer);
    for (const stop of undo) stop();
  };
}
