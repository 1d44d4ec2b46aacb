/** What is heard and seen of a ringing call outside the app's own screen, in the browser and on the phone. */
import type { KeepAliveBridge } from '../device/keepAliveBridge';
import type { Services } from '../foundation/app';
import { translate } from '../foundation/translate';
import type { Call } from './call';
import { Ringtone } from './ringtone';

export type NoticeServices = Pick<Services, 'platformPush'>;

/** The same number for the same call, within the phone's range. */
export function callNotificationId(callId: string): number {
  let hash = 0;
  for (const unit of callId.split('')) hash = (Math.imul(31, hash) + unit.charCodeAt(0)) | 0;
  return (Math.abs(hash) % 2_147_483_600) + 1_000;
}

export function createCallNotices(services: NoticeServices, phone: Pick<KeepAliveBridge, 'cancelCallNotification'>) {
  const ignore = () => undefined;
  let shown: number | undefined;

  return {
    ring({ id: callId, mode, peerDid }: Call, isAnswered: boolean): void {
      if (isAnswered) return;
      shown = callNotificationId(callId);
      const notification = {
        id: shown,
        title: 'Tillwick',
        body: translate(mode === 'video' ? 'call.incomingVideoNotif' : 'call.incomingAudioNotif'),
        channelId: 'quor_incoming_calls',
        threadId: peerDid,
        tag: `call-${callId}`,
        ongoing: true,
      };
      services.platformPush.showNotification(notification).catch(ignore);
      Ringtone.start();
    },

    /** Also those that the phone, or the service worker, has raised by itself. */
    stop(): void {
      Ringtone.stop();
      void phone.cancelCallNotification();
      const push = services.platformPush;
      push.cancelCallNotifications().catch(ignore);
      if (shown !== undefined) push.cancelNotification(shown).catch(ignore);
      shown = undefined;
    },
  };
}
