/** Creates the three services for groups (`groupLogs`, `groupKeys` and `groupActions`), for the app and for simulated users in tests. */
import { createGroupActions } from './groupActions';
import { createGroupKeys } from './groupKeys';
import { createGroupLogs } from './groupLogs';
import type { GroupDeps } from './groupServices';

export { groupsLife } from './groupsLife';

export const createGroups = (deps: GroupDeps) => ({
  groupLogs: createGroupLogs(deps),
  groupKeys: createGroupKeys(deps),
  groupActions: createGroupActions(deps),
});
