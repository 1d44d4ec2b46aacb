/** Names that groups have in storage if nobody has named them. */
const DEFAULT_GROUP_NAMES: readonly string[] = ['', '群聊', 'Group'];

/** The name of a group as it is stored. Empty if nobody has named the group. */
export function normalizeGroupName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return DEFAULT_GROUP_NAMES.includes(trimmed) ? '' : trimmed;
}
