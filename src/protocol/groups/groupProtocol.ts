/** The versions of group encryption. Version 2 is recognised, but not supported yet. */
export const GROUP_PROTOCOL_V1 = 1;
export const GROUP_PROTOCOL_V2 = 2;
/** The protocol version that this app writes into every commit, signal and notice of a group. */
export const GROUP_PROTOCOL_VERSION = GROUP_PROTOCOL_V1;
export const GROUP_PROTOCOL_MAX_SUPPORTED = GROUP_PROTOCOL_V1;

const GROUP_CIPHER_SUITES: Readonly<Record<number, string>> = { 1: 'sender_keys_v1', 2: 'mls_v1' };

export const groupSuiteForVersion = (version: number): string | undefined => GROUP_CIPHER_SUITES[version];

export function parseGroupProtocolVersion(value: unknown): number {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) && number > 0 ? Math.floor(number) : 1;
}

export function isSupportedGroupProtocol(value: unknown): boolean {
  const version = parseGroupProtocolVersion(value);
  return version >= 1 && version <= GROUP_PROTOCOL_MAX_SUPPORTED;
}

export type CheckedVersion =
  { ok: true; version: number; suite: string } | { ok: false; version: number; reason: 'unsupported' };

export function checkGroupProtocolVersion(value: unknown): CheckedVersion {
  const version = parseGroupProtocolVersion(value);
  const suite = groupSuiteForVersion(version);
  return suite && isSupportedGroupProtocol(version)
    ? { ok: true, version, suite }
    : { ok: false, version, reason: 'unsupported' };
}
