import { deviceSettings } from '../device/deviceSettings';
import { notif } from '../foundation/texts/notif';
import type { Row } from '../foundation/texts/rows';
import { getLocale } from '../foundation/translate';
import { isCallRequest, type NotificationRequest } from './notificationBackend';

/** Reduces a notification to what the user's privacy setting allows, because other people can read a locked screen. */
export function applyPrivacySetting(request: NotificationRequest): NotificationRequest {
  const mode = deviceSettings.notificationPrivacy.get();
  const inWords = (row: Row) => row[getLocale() === 'en' ? 1 : 0];
  if (mode === 'stealth')
    return { ...request, title: 'Tillwick', body: inWords(isCallRequest(request) ? notif.anyCall : notif.newMessage) };
  return mode === 'full' || isCallRequest(request) ? request : { ...request, body: inWords(notif.newMessage) };
}
