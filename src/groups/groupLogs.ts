import type { App } from '../foundation/app';
import type { GroupLogs } from './groupServices';

export const createGroupLogs = (_app: App): GroupLogs => ({}) as GroupLogs;
