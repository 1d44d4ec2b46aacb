/** The one door to notifications. Behind it is the browser or the phone. */
import type { App } from '../foundation/app';
import type { PushForm } from './pushForm';

export type PlatformPush = PushForm;

declare module '../foundation/app' {
  interface Services {
    platformPush: PlatformPush;
  }
}

export function createPlatformPush({ store }: Pick<App, 'store'>): PlatformPush {
  let form: Promise<PushForm> | undefined;
  const account = () => {
    const { httpBase, myIdentity } = store.get();
    return myIdentity && { httpBase, did: myIdentity.did };
  };

  function open(): Promise<PushForm> {
    form ??= import('./openForm').then(({ openForm }) => openForm(account));
    form.catch(() => {
      form = undefined;
    });
    return form;
  }

  /** Waits for the script, the first time. */
  const ask = <N extends keyof PushForm>(name: N) =>
    (async (...args: Parameters<PushForm[N]>) => {
      const operation = (await open())[name] as (...args: Parameters<PushForm[N]>) => unknown;
      return operation(...args);
    }) as unknown as PushForm[N];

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
