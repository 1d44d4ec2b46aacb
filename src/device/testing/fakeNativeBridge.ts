import type { NativeBridge } from '../nativeBridge';

/** What the phone answers, by "Plugin.operation": a value, or an error to fail with. */
type Answers = Record<string, unknown>;

/** A phone's shell that records what it is asked. Operations without an answer give nothing back. */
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
