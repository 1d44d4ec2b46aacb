/**
 * Everything that stands between the app and the phone: whether this is the phone's shell, which phone, its plugins and their
 * events. On the web every call is refused and no event comes. Nothing else asks for the platform.
 */
import type { AppPlugin } from '@capacitor/app';
import type { ClipboardPlugin } from '@capacitor/clipboard';
import type { LocalNotificationsPlugin } from '@capacitor/local-notifications';
import type { SharePlugin } from '@capacitor/share';

/** Plugins by the name under which the shell registers them; the owner of a further one adds it by declaration merging. */
export interface NativePlugins {
  App: AppPlugin;
  Clipboard: ClipboardPlugin;
  LocalNotifications: LocalNotificationsPlugin;
  Share: SharePlugin;
}

export type NativePlatform = 'android' | 'ios' | 'web';

type Methods<P> = Omit<
  { [M in keyof P as P[M] extends (...args: never[]) => Promise<unknown> ? M : never]: P[M] },
  'addListener'
>;
type Args<F> = F extends (...args: infer A) => unknown ? A : never;
type Answer<F> = F extends (...args: never[]) => Promise<infer R> ? R : never;

export type NativeBridge = {
  isNative(): boolean;
  platform(): NativePlatform;
  /** Fails with `NOT_NATIVE` on the web, and with code "UNIMPLEMENTED" where the shell lacks the operation. */
  call<N extends keyof NativePlugins, M extends keyof Methods<NativePlugins[N]>>(
    plugin: N,
    method: M,
    ...args: Args<NativePlugins[N][M]>
  ): Promise<Answer<NativePlugins[N][M]>>;
  /** Returns the undo, which also holds while the shell is still registering the listener. */
  listen<T>(plugin: keyof NativePlugins, event: string, handler: (data: T) => void): () => void;
};

export const NOT_NATIVE = 'Not inside the native shell';

/** What the shell puts on the page before the page's own scripts run. */
type ShellGlobal = { isNativePlatform?(): boolean; getPlatform?(): string };
const shell = () => (globalThis as { Capacitor?: ShellGlobal }).Capacitor;

function platform(): NativePlatform {
  try {
    const name = shell()?.getPlatform?.();
    return name === 'android' || name === 'ios' ? name : 'web';
  } catch {
    return 'web';
  }
}

/** The shell serves the page at an address of its own, which counts even where its bridge does not answer. */
const isShellAddress = ({ protocol, hostname, port }: Location) =>
  protocol === 'https:' && /^(localhost|127\.0\.0\.1)$/.test(hostname) && /^(|80|443)$/.test(port);

export function isNativeShell(): boolean {
  try {
    if (shell()?.isNativePlatform?.()) return true;
  } catch {
    // A bridge that fails says nothing; the other signs decide.
  }
  return platform() !== 'web' || (globalThis.location !== undefined && isShellAddress(location));
}
