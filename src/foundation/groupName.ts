/** A group that nobody has named is stored with one of these names. */
const DEFAULT_GROUP_NAMES: readonly string[] = ['', '群聊', 'Group'];

/** The name of a group as it is stored. Empty if nobody has named the group. */
export function normalizeGroupName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return DEFAULT_GROUP_NAMES.includes(trimmed) ? '' : trimmed;
}
