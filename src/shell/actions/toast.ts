/** One short line at a time, for what just happened. */
import type { Store } from '../../foundation/app';
import type { ToastProps } from '../../ui';

/** What can be done about it right there. */
export type ToastAction = NonNullable<ToastProps['action']>;
export type ShowToast = (text: string, ms?: number, action?: ToastAction) => void;

declare module '../../foundation/app' {
  interface Services {
    toast: ShowToast;
  }
}

export function createToast(store: Store): ShowToast {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (text, ms = 2_800, action) => {
    clearTimeout(timer);
    store.set('appToast', { text, action });
    timer = setTimeout(() => store.set('appToast', null), ms);
  };
}
