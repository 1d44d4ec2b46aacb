/** Served beside the worker, which loads it at its start: a host may put words of their own in its place. */
import { buildNotificationCopy, shortDid } from './buildNotificationCopy';

Object.assign(self, { buildNotificationCopy, shortDid });
