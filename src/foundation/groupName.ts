/** Stored as the name of a group that nobody named. */
const DEFAULT_GROUP_NAMES: readonly string[] = ['', '群聊', 'Group'];

/** As group records keep it: empty for a group without a name of its own. */
export function normalizeGroupName(name: string | null | undefined): string {
  const trimmed = (name ?? '').trim();
  return DEFAULT_GROUP_NAMES.includes(trimmed) ? '' : trimmed;
}
