import type { App } from '../../foundation/app';
import type { Meetings } from './meetingServices';

export const createMeetings = (_app: App): Meetings => ({}) as Meetings;
