import type { GroupDeps } from './createGroups';
import type { GroupLogs } from './groupServices';

export const createGroupLogs = (_deps: GroupDeps): GroupLogs => ({}) as GroupLogs;
