import type { NativeBridge } from '../nativeBridge';

/** What each operation of the fake phone app returns, by "Plugin.operation". If this is an Error, the call fails with it. */
type Answers = Record<string, unknown>;

/** A fake phone app that records all calls. Operations without an answer return undefined. */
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
