/** The three services of groups, put together once: for the app, and for the people of the tests. */
import type { Kv } from '../device/kv';
import type { App } from '../foundation/app';
import type { MessageId } from '../foundation/records';
import { createGroupActions } from './groupActions';
import { createGroupKeys } from './groupKeys';
import { createGroupLogs } from './groupLogs';

export { groupsLife } from './groupsLife';

export type GroupDeps = App & {
  kv: Kv;
  now(): number;
  nextMessageId(): MessageId;
  /** Keeps the tabs of one person from doing the same at once. */
  locks?: LockManager;
};

export const createGroups = (deps: GroupDeps) => ({
  groupLogs: createGroupLogs(deps),
  groupKeys: createGroupKeys(deps),
  groupActions: createGroupActions(deps),
});
