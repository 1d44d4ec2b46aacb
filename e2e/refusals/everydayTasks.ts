/**
 * What people do every day, on a device and with a gateway that refuse some of it. Whoever adds something that says that it is done
 * adds it to one of these, with what it cannot do without.
 */
import { accountTasks } from './accountTasks';
import { chatTasks } from './chatTasks';
import { peopleTasks } from './peopleTasks';
import type { Tasks } from './task';

export const everydayTasks: Readonly<Record<string, Tasks>> = {
  'in a chat': chatTasks,
  'with friends and groups': peopleTasks,
  'on the Me tab': accountTasks,
};
