/** The texts of notifications. They say that a message or call has arrived, but never from whom or what it says. */
import { notif } from '../foundation/texts/notif';

export type NotificationCopy = {
  title: string;
  body: string;
  senderDid: string | null;
  isCall: boolean;
  callMode?: 'video' | 'voice';
};
export type CopyInput = { locale?: unknown; senderDid?: unknown; isCall?: unknown; callMode?: unknown };

/** Which of the two translations of a text to use: 1 is English. 0 is Chinese, which is also used for all other languages. */
export const column = (locale: unknown): 0 | 1 => (locale === 'en' ? 1 : 0);

export function buildNotificationCopy({ locale, senderDid, isCall, callMode }: CopyInput): NotificationCopy {
  const common = { title: 'Tillwick', senderDid: (typeof senderDid === 'string' && senderDid.trim()) || null };
  if (!isCall) return { ...common, body: notif.newMessage[column(locale)], isCall: false };
  const isVideo = callMode === 'video';
  const body = (isVideo ? notif.videoCall : notif.voiceCall)[column(locale)];
  return { ...common, body, isCall: true, callMode: isVideo ? 'video' : 'voice' };
}

/** Shortens a DID. The app does not call this: it is there for operators who adapt the script with the texts of notifications. */
export function shortDid(did: unknown): string | null {
  if (typeof did !== 'string' || !did) return null;
  return did.length <= 18 ? did : `${did.slice(0, 12)}…`;
}
