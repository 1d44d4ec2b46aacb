import type { LocalTag, PeerTag } from './controlTags';

/** Every control message begins with this prefix. */
export const CONTROL_PREFIX = '__hv:ctrl:v1:';

/** The JSON of a control message. The kind `k` comes first; undefined fields are left out. */
export const controlFields = (k: PeerTag | LocalTag, fields: object): string => JSON.stringify({ k, ...fields });

export const encodeControl = (k: PeerTag | LocalTag, fields: object): string =>
  CONTROL_PREFIX + controlFields(k, fields);
