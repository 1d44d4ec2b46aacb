/** Creates the three services of groups, for the app and for the users in tests. */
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
