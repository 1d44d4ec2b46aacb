import type { NativeBridge } from '../nativeBridge';

/**
 * What the fake phone app returns for each operation, whose name is "Plugin.operation". If the value is an Error, the call fails with that
 * error.
 */
type Answers = Record<string, unknown>;

/** A fake phone app that records which of its operations the page calls. Operations that are not in `answers` return undefined. */
export function createFakeNativeBridge(answers: Answers = {}) {
  const calls: [operation: string, ...args: unknown[]][] = [];
  const listeners = new Set<{ event: string; handler: (data: never) => void }>();
  const bridge: NativeBridge = {
    isNative: () => true,
    phone: () => 'android',
    async call(plugin, operation, ...args) {
      const name = `${plugin}.${String(operation)}`;
      calls.push([name, ...args]);
      const answer = answers[name];
      if (answer instanceof Error) throw answer;
      return answer as never;
    },
    listen(plugin, event, handler) {
      const listener = { event: `${plugin}.${event}`, handler };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
  const emit = (event: string, data: unknown) => {
    for (const listener of [...listeners]) if (listener.event === event) listener.handler(data as never);
  };
  return { ...bridge, calls, answers, emit };
}
