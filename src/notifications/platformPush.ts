/** The service for all notifications, both in browsers and on phones. */
import type { App } from '../foundation/app';
import type { NotificationBackend } from './notificationBackend';

export type PlatformPush = NotificationBackend;

declare module '../foundation/app' {
  interface Services {
    platformPush: PlatformPush;
  }
}

export function createPlatformPush({ store }: Pick<App, 'store'>): PlatformPush {
  let backend: Promise<NotificationBackend> | undefined;
  const account = () => {
    const { httpBase, myIdentity } = store.get();
    return myIdentity && { httpBase, did: myIdentity.did };
  };

  function open(): Promise<NotificationBackend> {
    backend ??= import('./loadNotificationBackend').then(({ loadNotificationBackend }) =>
      loadNotificationBackend(account),
    );
    backend.catch(() => {
      backend = undefined;
    });
    return backend;
  }

  /** Calls a function of the code for notifications, which is loaded before the first call. */
  const ask = <N extends keyof NotificationBackend>(name: N) =>
    (async (...args: Parameters<NotificationBackend[N]>) => {
      const operation = (await open())[name] as (...args: Parameters<NotificationBackend[N]>) => unknown;
      return operation(...args);
    }) as unknown as NotificationBackend[N];

  return {
    enable: ask('enable'),
    getStatus: ask('getStatus'),
    disable: ask('disable'),
    resyncIfGranted: ask('resyncIfGranted'),
    openNotificationSettings: ask('openNotificationSettings'),
    showNotification: ask('showNotification'),
    cancelNotification: ask('cancelNotification'),
    cancelCallNotifications: ask('cancelCallNotifications'),
    clearChatNotifications: ask('clearChatNotifications'),
    sendTestNotification: ask('sendTestNotification'),
  };
}
