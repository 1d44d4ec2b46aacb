/**
 * The only way from the page to the phone. Tells whether the page runs in the phone app, calls the phone app's native plugins, and listens
 * to their events. In a browser, every call fails and there are no events.
 */
import type { AppPlugin } from '@capacitor/app';
import type { ClipboardPlugin } from '@capacitor/clipboard';
import type { LocalNotificationsPlugin } from '@capacitor/local-notifications';
import type { SharePlugin } from '@capacitor/share';

/**
 * Native plugins, by the names under which the phone app registers them. A file that needs another plugin adds it to this type by
 * declaration merging.
 */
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
  /** The phone's operating system. Null if the page runs in a browser, not in the phone app. */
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
   * Calls `handler` for each event of a native plugin. Returns a function to unsubscribe, which can be called even before the phone app has
   * finished subscribing.
   */
  listen<T>(plugin: keyof NativePlugins, event: string, handler: (data: T) => void): () => void;
};

/** The global object that the phone app creates before the page's own scripts run. */
type ShellGlobal = { isNativePlatform?(): boolean; getPlatform?(): string };
const shell = () => (globalThis as { Capacitor?: ShellGlobal }).Capacitor;

/**
 * The local address at which the phone app serves the page. It shows that the page runs in the phone app, even if the global object of that
 * app does not work.
 */
const isShellAddress = ({ protocol, hostname, port }: Location) =>
  protocol === 'https:' && /^(localhost|127\.0\.0\.1)$/.test(hostname) && /^(|80|443)$/.test(port);

export function isNativeShell(): boolean {
  try {
    if (shell()?.isNativePlatform?.() || /^(android|ios)$/.test(shell()?.getPlatform?.() ?? '')) return true;
  } catch {
    // If the phone app's global object does not work, the page's address shows whether the page runs in the phone app.
  }
  return globalThis.location !== undefined && isShellAddress(location);
}

/**
 * If the phone app's global object does not work, the page's address also shows the operating system: only the Android app has an https
 * address.
 */
const phone = (): Phone | null => (isNativeShell() ? (shell()?.getPlatform?.() === 'ios' ? 'ios' : 'android') : null);

type Plugin = { [operation: string]: (...args: unknown[]) => Promise<never> } & {
  addListener(event: string, handler: (data: never) => void): Promise<{ remove(): Promise<void> }>;
};
const plugins = new Map<string, Plugin>();

/**
 * Returns the native plugin inside an object, because `await` must not see the plugin itself. A plugin seems to have a method of every
 * name, even "then", so `await` would take it for a promise.
 */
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
    // In a browser, or without this plugin, there are no events. So it does not matter if subscribing fails.
    listener.catch(() => {});
    return () => {
      active = false;
      listener.then(({ remove }) => remove()).catch(() => {});
    };
  },
};
