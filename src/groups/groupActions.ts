import type { App } from '../foundation/app';
import type { GroupActions } from './groupServices';

export const createGroupActions = (_app: App): GroupActions => ({}) as GroupActions;
