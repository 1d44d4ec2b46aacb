/** Begins every text that carries no chat message. */
export const CONTROL_PREFIX = '__hv:ctrl:v1:';

/** `k` names the kind and stands first; a field without a value is left out. */
export const encodeControl = (k: string, fields: object): string => CONTROL_PREFIX + JSON.stringify({ k, ...fields });
