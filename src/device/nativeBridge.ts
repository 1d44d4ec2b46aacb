/**
 * The app's only access to the phone. It knows whether the page runs in the phone app, calls native plugins and listens to their events. On
 * the web, every call fails and there are no events.
 */
import type { AppPlugin } from '@capacitor/app';
import type { ClipboardPlugin } from '@capacitor/clipboard';
import type { LocalNotificationsPlugin } from '@capacitor/local-notifications';
import type { SharePlugin } from '@capacitor/share';

/** Native plugins, by the names under which the phone app registers them. Code that needs another plugin adds it by declaration merging. */
export interface NativePlugins {
  App: AppPlugin;
  Clipboard: ClipboardPlugin;
  LocalNotifications: LocalNotificationsPlugin;
  Share: SharePlugin;
}

type Listening = 'addListener' | 'removeAllListeners';
type Operation = (...args: never[]) => Promise<unknown>;
/** The names of a plugin's operations. */
type OperationOf<P> = Exclude<{ [M in keyof P]: P[M] extends Operation ? M : never }[keyof P], Listening>;
type Args<F> = F extends (...args: infer A) => unknown ? A : never;
type Answer<F> = F extends (...args: never[]) => Promise<infer R> ? R : never;

export type Phone = 'android' | 'ios';

export type NativeBridge = {
  isNative(): boolean;
  /** The phone's system; null on the web. */
  phone(): Phone | null;
  /**
   * Calls an operation of a plugin. Fails outside the phone app. If the phone app lacks the operation, the error has the code
   * "UNIMPLEMENTED".
   */
  call<N extends keyof NativePlugins, M extends OperationOf<NativePlugins[N]>>(
    plugin: N,
    operation: M,
    ...args: Args<NativePlugins[N][M]>
  ): Promise<Answer<NativePlugins[N][M]>>;
  /**
   * Calls `handler` for each event of a plugin. Returns a function to unsubscribe, which works even while the phone app is still
   * registering the listener.
   */
  listen<T>(plugin: keyof NativePlugins, event: string, handler: (data: T) => void): () => void;
};

/** The global object that the phone app creates before the page's own scripts run. */
type ShellGlobal = { isNativePlatform?(): boolean; getPlatform?(): string };
const shell = () => (globalThis as { Capacitor?: ShellGlobal }).Capacitor;

/** The phone app serves the page at a local address. So the page can recognise the phone app even if its bridge does not answer. */
const isShellAddress = ({ protocol, hostname, port }: Location) =>
  protocol === 'https:' && /^(localhost|127\.0\.0\.1)$/.test(hostname) && /^(|80|443)$/.test(port);

export function isNativeShell(): boolean {
  try {
    if (shell()?.isNativePlatform?.() || /^(android|ios)$/.test(shell()?.getPlatform?.() ?? '')) return true;
  } catch {
    // If the phone app's bridge fails, the address of the page shows whether it runs in the phone app.
  }
  return globalThis.location !== undefined && isShellAddress(location);
}

/** If the bridge does not answer, this is Android, because only the Android app has an https address. */
const phone = (): Phone | null => (isNativeShell() ? (shell()?.getPlatform?.() === 'ios' ? 'ios' : 'android') : null);

type Plugin = { [operation: string]: (...args: unknown[]) => Promise<never> } & {
  addListener(event: string, handler: (data: never) => void): Promise<{ remove(): Promise<void> }>;
};
const plugins = new Map<string, Plugin>();

/** Returns the plugin inside an object. A plugin has a method for every name, even for "then", so `await` would take it for a promise. */
async function load(name: string): Promise<{ plugin: Plugin }> {
  if (!isNativeShell()) throw new Error(`${name} needs the native shell`);
  const { registerPlugin } = await import('@capacitor/core');
  const plugin = plugins.get(name) ?? registerPlugin<Plugin>(name);
  plugins.set(name, plugin);
  return { plugin };
}

export const nativeBridge: NativeBridge = {
  isNative: isNativeShell,
  phone,
  async call(name, operation, ...args) {
    const { plugin } = await load(name);
    return plugin[operation as string]!(...args);
  },
  listen(name, event, handler) {
    let active = true;
    const listener = load(name).then(({ plugin }) =>
      plugin.addListener(event, (data) => {
        if (active) handler(data);
      }),
    );
    // Outside the phone app or without the plugin there are no events, so an error here does not matter.
    listener.catch(() => {});
    return () => {
      active = false;
      listener.then(({ remove }) => remove()).catch(() => {});
    };
  },
};
