import { normalizeDid } from '../../foundation/did';
import { MAX_PERSON_NAME_LENGTH_IN_MESSAGES } from '../../foundation/nickname';
import { type Fields, readBoolean, readDid, readFields, readLine, readList, readText } from '../../foundation/readers';
import type { Did } from '../../foundation/records';
import { readMediaDescriptor } from '../media';
import type { CommittedLink, GroupChange, KnownMembers } from './groupChange';
import { MAX_GROUP_ANNOUNCEMENT_LENGTH, MAX_GROUP_NAME_LENGTH } from './groupPayloads';
import { readExpiry } from './readExpiry';
import { MAX_GROUP_MEMBERS } from './roles';

const did = (value: unknown): Did | undefined => {
  const read = readDid(value);
  return read && normalizeDid(read);
};
/**
 * Reads a list of members. It keeps one entry more than allowed, so that a list that is too long is refused and not cut. Invalid entries
 * become empty texts and are not removed, because a second list has the members' names in the same order.
 */
const dids = (value: unknown) => readList(value, MAX_GROUP_MEMBERS + 1, (entry) => did(entry) ?? '');
const name = (value: unknown) => readLine(value, MAX_PERSON_NAME_LENGTH_IN_MESSAGES) ?? '';

function link(value: unknown): CommittedLink | undefined {
  const fields = readFields(value);
  const hash = readText(fields?.hash);
  if (!hash || !/^[0-9a-f]{64}$/.test(hash)) return undefined;
  return { hash, expiresAt: readExpiry(fields?.expiresAt) ?? 0 };
}

/**
 * Reads `known`, the list of members whom the sender knew of. If a modified app has left out the list, it counts as empty. Otherwise,
 * members could not send the change again after the gateway has lost it: without a list, it is refused once its sender has made a later
 * commit.
 */
const known = (fields: Fields): KnownMembers => ({ known: dids(fields.known) ?? [] });

type Readers = { [K in GroupChange['kind']]: (fields: Fields) => Extract<GroupChange, { kind: K }> | null };

/**
 * One parser for each kind of group change. The group's name is not cleaned here but where it is shown, because all devices must compare
 * the same signed name when they judge a rename.
 */
const CHANGE_READERS: Readers = {
  create(fields) {
    const [random, members, invite] = [readText(fields.random, 64), dids(fields.dids), link(fields.link)];
    if (!random || !members || !invite) return null;
    return {
      kind: 'create',
      random,
      name: readText(fields.name, MAX_GROUP_NAME_LENGTH) ?? '',
      dids: members,
      link: invite,
    };
  },
  add(fields) {
    const added = dids(fields.dids);
    const names = readList(fields.names, MAX_GROUP_MEMBERS + 1, name) ?? [];
    if (!added) return null;
    return { kind: 'add', dids: added, names, ...(fields.byLink === true && { byLink: true }) };
  },
  kick(fields) {
    const [kicked, invite] = [did(fields.did), link(fields.link)];
    if (!kicked) return null;
    return { kind: 'kick', did: kicked, name: name(fields.name), ...(invite && { link: invite }), ...known(fields) };
  },
  leave: (fields) => ({ kind: 'leave', ...known(fields) }),
  rename(fields) {
    const text = readText(fields.name, MAX_GROUP_NAME_LENGTH);
    return text === undefined ? null : { kind: 'rename', name: text };
  },
  avatar(fields) {
    const avatar = readMediaDescriptor(fields.avatar);
    return avatar && { kind: 'avatar', avatar };
  },
  notice(fields) {
    const text = readText(fields.text, MAX_GROUP_ANNOUNCEMENT_LENGTH);
    return text === undefined ? null : { kind: 'notice', text };
  },
  admins(fields) {
    const admins = dids(fields.dids);
    return admins ? { kind: 'admins', dids: admins, ...known(fields) } : null;
  },
  transfer(fields) {
    const owner = did(fields.did);
    return owner ? { kind: 'transfer', did: owner, name: name(fields.name), ...known(fields) } : null;
  },
  mute_all(fields) {
    const muteAll = readBoolean(fields.muteAll);
    return muteAll === undefined ? null : { kind: 'mute_all', muteAll };
  },
  mute(fields) {
    const [muted, expiresAt] = [did(fields.did), readExpiry(fields.expiresAt)];
    if (!muted || expiresAt === undefined) return null;
    return { kind: 'mute', did: muted, name: name(fields.name), expiresAt };
  },
  link: (fields) => ({ kind: 'link', link: link(fields.link) }),
  dissolve: () => ({ kind: 'dissolve' }),
};

const isKind = (kind: unknown): kind is GroupChange['kind'] =>
  typeof kind === 'string' && Object.hasOwn(CHANGE_READERS, kind);

/** Reads a group change; null if it is invalid. */
export function readGroupChange(value: unknown): GroupChange | null {
  const fields = readFields(value);
  return fields && isKind(fields.kind) ? CHANGE_READERS[fields.kind](fields) : null;
}
