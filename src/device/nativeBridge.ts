/**
 * Everything that stands between the app and the phone: whether this is the phone's shell, its plugins and their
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

type Listening = 'addListener' | 'removeAllListeners';
type Operation = (...args: never[]) => Promise<unknown>;
/** The names of a plugin's operations. */
type OperationOf<P> = Exclude<{ [M in keyof P]: P[M] extends Operation ? M : never }[keyof P], Listening>;
type Args<F> = F extends (...args: infer A) => unknown ? A : never;
type Answer<F> = F extends (...args: never[]) => Promise<infer R> ? R : never;

export type Phone = 'android' | 'ios';

export type NativeBridge = {
  isNative(): boolean;
  /** Null on the web. */
  phone(): Phone | null;
  /** Fails outside the shell, and with the code "UNIMPLEMENTED" where the shell lacks the operation. */
  call<N extends keyof NativePlugins, M extends OperationOf<NativePlugins[N]>>(
    plugin: N,
    operation: M,
    ...args: Args<NativePlugins[N][M]>
  ): Promise<Answer<NativePlugins[N][M]>>;
  /** Returns the undo, which holds at once, even while the shell is still registering the listener. */
  listen<T>(plugin: keyof NativePlugins, event: string, handler: (data: T) => void): () => void;
};

/** What the shell puts on the page before the page's own scripts run. */
type ShellGlobal = { isNativePlatform?(): boolean; getPlatform?(): string };
const shell = () => (globalThis as { Capacitor?: ShellGlobal }).Capacitor;

/** The shell serves the page at an address of its own, which counts even where its bridge does not answer. */
const isShellAddress = ({ protocol, hostname, port }: Location) =>
  protocol === 'https:' && /^(localhost|127\.0\.0\.1)$/.test(hostname) && /^(|80|443)$/.test(port);

export function isNativeShell(): boolean {
  try {
    if (shell()?.isNativePlatform?.() || /^(android|ios)$/.test(shell()?.getPlatform?.() ?? '')) return true;
  } catch {
    // A bridge that fails says nothing; the address decides.
  }
  return globalThis.location !== undefined && isShellAddress(location);
}

/** Only Android's shell serves the page at an address of the web. */
const phone = (): Phone | null => (isNativeShell() ? (shell()?.getPlatform?.() === 'ios' ? 'ios' : 'android') : null);

type Plugin = { [operation: string]: (...args: unknown[]) => Promise<never> } & {
  addListener(event: string, handler: (data: never) => void): Promise<{ remove(): Promise<void> }>;
};
const plugins = new Map<string, Plugin>();

/** In a box, because a plugin answers to every name, "then" included, and so cannot be awaited. */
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
    // Outside the shell, or without the plugin, no event ever comes.
    listener.catch(() => {});
    return () => {
      active = false;
      listener.then(({ remove }) => remove()).catch(() => {});
    };
  },
};
