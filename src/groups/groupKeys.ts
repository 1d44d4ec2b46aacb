import type { GroupDeps } from './createGroups';
import type { GroupKeys } from './groupServices';

export const createGroupKeys = (_deps: GroupDeps): GroupKeys => ({}) as GroupKeys;
