/**
 * Push notifications by Google's service (FCM), which also reach a phone whose background service was stopped. Only some builds have them.
 */
import { readLocal, removeLocal, writeLocal } from '../device/localStore';
import type { NativeBridge } from '../device/nativeBridge';
import { readText } from '../foundation/readers';
import { translate } from '../foundation/translate';
import { dispatchWindowEvent } from '../foundation/windowEvents';
import { type Account, postSubscription, postUnsubscribe } from './gatewayPush';

/**
 * Keeps the token between starts of the app, so that `register` can send it at once and `forget`
 * knows which endpoint to unsubscribe.
 */
const GOOGLE_PUSH_TOKEN_STORAGE_KEY = 'halvex_native_push_token_v1';
/** The gateway refuses the device's push token until the login has finished. So the token is sent again at this interval. */
const RESEND_PUSH_TOKEN_REFUSED_BEFORE_LOGIN_AFTER_MS = 3_000;
/**
 * Counts the first attempt as well. With four attempts, a token that is refused with 401 each time
 * is sent after about 0, 3, 6 and 9 seconds, and then the status tells of the failure.
 */
const MAX_ATTEMPTS_TO_SEND_PUSH_TOKEN_TO_GATEWAY = 4;

type Permission = { receive: string };
declare module '../device/nativeBridge' {
  interface NativePlugins {
    PushNotifications: {
      checkPermissions(): Promise<Permission>;
      requestPermissions(): Promise<Permission>;
      register(): Promise<void>;
      /** Makes the device's push token invalid. */
      unregister(): Promise<void>;
    };
  }
}

const endpointOf = (token: string) => `fcm://${token}`;

/**
 * The status text is shared by the listeners and by the sending of the token. It is empty until
 * one of them has a result.
 */
export function createGooglePush(account: () => Account | null, native: NativeBridge) {
  let isListening = false;
  let status = '';

  async function subscribeToken(token: string, triesLeft = MAX_ATTEMPTS_TO_SEND_PUSH_TOKEN_TO_GATEWAY): Promise<void> {
    // The account is read anew for each attempt, so a retry that fires after a logout sends
    // nothing.
    const current = account();
    if (!current) return;
    // A token has no web address or encryption keys, so it is put into the shape of a browser's
    // subscription: the endpoint is built from it, `auth` repeats it, and `p256dh` holds a fixed
    // word.
    const subscription = { endpoint: endpointOf(token), keys: { p256dh: 'fcm', auth: token } };
    const answer = await postSubscription(current, subscription).catch(() => null);
    // Only a 401 is tried again. Until the last attempt it leaves the status as it is, while other
    // refusals and network errors, which arrive here as null, show the failure immediately.
    if (answer?.ok) {
      status = translate('push.fcmSynced');
      console.info('[NativePush] FCM token subscribed to gateway successfully');
    } else if (answer?.status === 401 && triesLeft > 1)
      setTimeout(() => void subscribeToken(token, triesLeft - 1), RESEND_PUSH_TOKEN_REFUSED_BEFORE_LOGIN_AFTER_MS);
    else status = translate('push.subscribeFail');
  }

  /** Tells the app that a push was received or tapped, so that it fetches new messages. */
  function wake(data: unknown) {
    // The data comes from outside and may be missing. The event is sent in any case, then with an
    // empty object.
    const w = readText((data as { w?: unknown } | undefined)?.w);
    dispatchWindowEvent('halvex:native-wake', w ? { w } : {});
  }

  function listen() {
    // `register` runs again at each resync. Without this check each run would add listeners, and
    // one push would be handled several times.
    if (isListening) return;
    isListening = true;
    // The token arrives through this event, not as the result of the call to `register`.
    native.listen<{ value: string }>('PushNotifications', 'registration', ({ value: token }) => {
      writeLocal(GOOGLE_PUSH_TOKEN_STORAGE_KEY, token);
      status = translate('push.fcmRegistered');
      void subscribeToken(token);
    });
    native.listen('PushNotifications', 'registrationError', (error) => {
      console.warn('[NativePush] FCM registration not available:', error);
      status = translate('push.fcmUnavailable');
    });
    native.listen<{ data?: unknown }>('PushNotifications', 'pushNotificationReceived', ({ data }) => wake(data));
    native.listen<{ notification?: { data?: unknown } }>(
      'PushNotifications',
      'pushNotificationActionPerformed',
      ({ notification }) => wake(notification?.data),
    );
  }

  // A phone whose plugin fails or is missing counts as not allowed, so callers need no error
  // handling.
  const isGranted = (operation: 'checkPermissions' | 'requestPermissions') =>
    native.call('PushNotifications', operation).then(
      ({ receive }) => receive === 'granted',
      () => false,
    );

  return {
    /** The state of Google's push service, as a text for the user. */
    status: () => status,

    isAllowed: () => isGranted('checkPermissions'),
    askPermission: () => isGranted('requestPermissions'),

    async register(): Promise<void> {
      const token = readLocal(GOOGLE_PUSH_TOKEN_STORAGE_KEY);
      // A token from an earlier start is sent without waiting for the registration event, which
      // may come late or not at all.
      if (token) void subscribeToken(token);
      try {
        // The listeners must be in place before the registration begins, or its event could be
        // missed.
        listen();
        await native.call('PushNotifications', 'register');
      } catch (error) {
        console.warn('[NativePush] tryRegisterFcmInBackground error:', error);
        status = translate('push.fcmError');
      }
    },

    async forget(): Promise<void> {
      // The token is read before its entry is removed, because the gateway is told about it last.
      const [token, current] = [readLocal(GOOGLE_PUSH_TOKEN_STORAGE_KEY), account()];
      removeLocal(GOOGLE_PUSH_TOKEN_STORAGE_KEY);
      status = '';
      if (token && current) await postUnsubscribe(current, endpointOf(token));
    },
  };
}
