/** The ringtone and the notifications of a ringing call, in the browser and on the phone. */
import type { KeepAliveBridge } from '../device/keepAliveBridge';
import type { Services } from '../foundation/app';
import { translate } from '../foundation/translate';
import type { Call } from './call';
import { Ringtone } from './ringtone';

export type NotificationServices = Pick<Services, 'platformPush'>;

/** The number of a call's notification: always the same for the same call, and within the range that phones allow. */
export function callNotificationId(callId: string): number {
  let hash = 0;
  for (const unit of callId.split('')) hash = (Math.imul(31, hash) + unit.charCodeAt(0)) | 0;
  return (Math.abs(hash) % 2_147_483_600) + 1_000;
}

export function createCallNotifications(
  services: NotificationServices,
  phone: Pick<KeepAliveBridge, 'cancelCallNotification'>,
) {
  const ignore = () => undefined;
  let shown: number | undefined;

  /**
   * Closes the notification with this id and all other notifications of calls, also those that the phone or the service worker has shown by
   * itself.
   */
  function close(id: number | undefined) {
    void phone.cancelCallNotification();
    const push = services.platformPush;
    push.cancelCallNotifications().catch(ignore);
    if (id !== undefined) push.cancelNotification(id).catch(ignore);
  }

  return {
    ring({ id: callId, mode, peerDid }: Call, isAnswered: boolean): void {
      if (isAnswered) return;
      const id = callNotificationId(callId);
      shown = id;
      const notification = {
        id,
        title: 'Tillwick',
        body: translate(mode === 'video' ? 'call.incomingVideoNotif' : 'call.incomingAudioNotif'),
        channelId: 'quor_incoming_calls',
        threadId: peerDid,
        tag: `call-${callId}`,
        ongoing: true,
      };
      // The system shows the notification with a delay. If the call has stopped ringing by then, the notification is closed again.
      services.platformPush.showNotification(notification).then(() => shown ?? close(id), ignore);
      Ringtone.start();
    },

    stop(): void {
      Ringtone.stop();
      close(shown);
      shown = undefined;
    },
  };
}
