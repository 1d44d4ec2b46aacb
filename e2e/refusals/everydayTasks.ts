/**
 * Everyday actions of users. `refusals.test.ts` does each of them while the device or the gateway refuses something that the app needs for
 * it. If a new screen reports success, add its action to one of these lists.
 */
import { accountTasks } from './accountTasks';
import { callTasks } from './callTasks';
import { chatTasks } from './chatTasks';
import { groupTasks } from './groupTasks';
import { peopleTasks } from './peopleTasks';
import { profileTasks } from './profileTasks';
import { requestTasks } from './requestTasks';
import type { Tasks } from './task';

export const everydayTasks: Readonly<Record<string, Tasks>> = {
  'in a chat': chatTasks,
  'in a call': callTasks,
  'with friends and groups': peopleTasks,
  'when creating or changing a group': groupTasks,
  'with friend requests': requestTasks,
  'in the user profile': profileTasks,
  'on the Me tab': accountTasks,
};
