import { deviceSettings } from '../device/deviceSettings';
import { notif } from '../foundation/texts/notif';
import type { Row } from '../foundation/texts/rows';
import { getLocale } from '../foundation/translate';
import { isCallRequest, type NotificationRequest } from './pushForm';

/** Whoever finds the phone reads its locked screen: it says as much as the user wants, and never who wrote or what. */
export function hideWhatIsPrivate(request: NotificationRequest): NotificationRequest {
  const mode = deviceSettings.notificationPrivacy.get();
  const inWords = (row: Row) => row[getLocale() === 'en' ? 1 : 0];
  if (mode === 'stealth')
    return { ...request, title: 'Tillwick', body: inWords(isCallRequest(request) ? notif.anyCall : notif.newMessage) };
  return mode === 'full' || isCallRequest(request) ? request : { ...request, body: inWords(notif.newMessage) };
}
