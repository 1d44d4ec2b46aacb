/** One short line at a time, for what just happened. */
import type { Store } from '../../foundation/app';
import { watch } from '../../foundation/watch';
import type { ToastProps } from '../../ui';
import { selectIsLocked } from '../state/selectIsLocked';

/** What can be done about it right there. */
export type ToastAction = NonNullable<ToastProps['action']>;
export type ShowToast = (text: string, ms?: number, action?: ToastAction) => void;

declare module '../../foundation/app' {
  interface Services {
    toast: ShowToast;
  }
}

/** Behind the lock the last one waits: it may name people, and what it offers would open unseen. */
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
