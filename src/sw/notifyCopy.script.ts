/**
 * A script with the texts of notifications, which the service worker loads when it starts. People who host a gateway can replace it by one
 * with their own texts.
 */
import { buildNotificationCopy, shortDid } from './buildNotificationCopy';

Object.assign(self, { buildNotificationCopy, shortDid });
