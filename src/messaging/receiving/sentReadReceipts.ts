/** How far the user's read receipts went, so that none is sent twice: per person, and per group and member. */
import { readLocalJson, writeLocalJson } from '../../device/localStore';
import type { LocalKey } from '../../device/persistedNames';
import { normalizeDid } from '../../foundation/did';
import { readWhole } from '../../foundation/readers';
import type { Did, GroupId, MessageId } from '../../foundation/records';
import { byNormalDid } from '../stored/storedMap';

export const LAST_RECEIPT_KEY: LocalKey = 'halvex_last_receipt_v1';

export type LastReceipts = Readonly<Record<string, MessageId>>;

export const receiptKey = (peerDid: Did, groupId?: GroupId): string =>
  groupId ? `${normalizeDid(groupId)}:${normalizeDid(peerDid)}` : normalizeDid(peerDid);

const normalize = (map: unknown): LastReceipts =>
  byNormalDid<MessageId>(map, (value, earlier) => {
    const id = readWhole(value);
    return id === undefined ? earlier : Math.max(id, earlier ?? id);
  });

export const loadLastReceipts = (): LastReceipts => normalize(readLocalJson(LAST_RECEIPT_KEY));

export const saveLastReceipts = (receipts: LastReceipts): void =>
  void writeLocalJson(LAST_RECEIPT_KEY, normalize(receipts));
