import { readChainId, readDid, readFields, readGroupId, readText } from '../../foundation/readers';
import type { GroupCiphertext, OfChain } from '../../foundation/records';

/** Of a key for a group, or of a text that was encrypted with one. */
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
