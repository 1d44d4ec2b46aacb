import { readChainId, readDid, readFields, readGroupId, readText } from '../../foundation/readers';
import type { GroupCiphertext, OfChain } from '../../foundation/records';

/** Reads the fields that both sender keys and encrypted group messages have: the group, the sender, and the id of the key. */
export function readOfChain(value: unknown): OfChain | null {
  const fields = readFields(value);
  const [group_id, chain_id] = [readGroupId(fields?.group_id), readChainId(fields?.chain_id)];
  const sender_did = readDid(fields?.sender_did);
  return group_id && chain_id && sender_did ? { ...fields, group_id, chain_id, sender_did } : null;
}

export function readGroupCiphertext(value: unknown): GroupCiphertext | null {
  const sealed = readOfChain(value);
  const id = readText(sealed?.id);
  return sealed && id ? { ...sealed, id } : null;
}
