import type { App } from '../foundation/app';
import type { GroupKeys } from './groupServices';

export const createGroupKeys = (_app: App): GroupKeys => ({}) as GroupKeys;
