import type { GroupDeps } from './createGroups';
import type { GroupActions } from './groupServices';

export const createGroupActions = (_deps: GroupDeps): GroupActions => ({}) as GroupActions;
