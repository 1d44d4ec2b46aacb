import type { LocalTag, PeerTag } from './controlTags';

/** Begins every text that carries no chat message. */
export const CONTROL_PREFIX = '__hv:ctrl:v1:';

/** `k` names the kind and stands first; a field without a value is left out. */
export const controlFields = (k: PeerTag | LocalTag, fields: object): string => JSON.stringify({ k, ...fields });

export const encodeControl = (k: PeerTag | LocalTag, fields: object): string =>
  CONTROL_PREFIX + controlFields(k, fields);
