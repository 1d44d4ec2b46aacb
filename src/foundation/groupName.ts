/** For a group that nobody has named, one of these is stored: an empty name, or the default name in Chinese or English. */
const DEFAULT_GROUP_NAMES: readonly string[] = ['', '群聊', 'Group'];

/** The name of a group as it is stored. Empty if nobody has named the group. */
export function normalizeGroupName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return DEFAULT_GROUP_NAMES.includes(trimmed) ? '' : trimmed;
}
