import type { Feature } from '../foundation/features';
import { createGroupActions } from './groupActions';
import { createGroupKeys } from './groupKeys';
import { createGroupLogs } from './groupLogs';

/** Many people in one conversation, who all see the same. */
export const groups = {
  services: (app) => ({
    groupLogs: createGroupLogs(app),
    groupKeys: createGroupKeys(app),
    groupActions: createGroupActions(app),
  }),
} satisfies Feature;
