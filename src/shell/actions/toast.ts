/** Shows short notices about what has just happened. A new notice replaces the one before. */
import type { Store } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import type { ToastProps } from '../../ui';
import { selectIsLocked } from '../state/selectIsLocked';

export type ToastAction = NonNullable<ToastProps['action']>;
export type ShowToast = (text: string, ms?: number, action?: ToastAction) => void;

declare module '../../foundation/app' {
  interface Services {
    toast: ShowToast;
  }
}

/** While the app is locked, the latest toast waits: it may name people, and the lock screen would cover what its button opens. */
export function createToast(store: Store): ShowToast {
  let stop = () => {};
  return (text, ms = 2_800, action) => {
    stop();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unwatch = watch(store, selectIsLocked, (isLocked) => {
      if (isLocked || timer) return;
      store.set('appToast', { text, action });
      timer = setTimeout(() => stop(), ms);
    });
    stop = () => {
      unwatch();
      clearTimeout(timer);
      store.set('appToast', null);
    };
  };
}
