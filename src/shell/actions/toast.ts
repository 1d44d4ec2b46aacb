/** One short line at a time, for what just happened. */
import type { Store } from '../../foundation/app';

export type ShowToast = (text: string, ms?: number) => void;

declare module '../../foundation/app' {
  interface Services {
    toast: ShowToast;
  }
}

export function createToast(store: Store): ShowToast {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return (text, ms = 2_800) => {
    clearTimeout(timer);
    store.set('appToast', text);
    timer = setTimeout(() => store.set('appToast', null), ms);
  };
}
