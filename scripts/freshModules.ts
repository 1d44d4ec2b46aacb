/** Test files share processes to save time. This gives each file fresh modules, the real clock and the real globals. */
import { threadId } from 'node:worker_threads';
import { vi } from 'vitest';

vi.resetModules();
vi.useRealTimers();
vi.unstubAllGlobals();

// Add the number of this thread to the name of each broadcast channel. Otherwise simulated tabs would receive messages from tests that run
// in other threads.
const { BroadcastChannel } = globalThis;
if (BroadcastChannel.name === 'BroadcastChannel')
  globalThis.BroadcastChannel = class ChannelOfThread extends BroadcastChannel {
    constructor(name: string) {
      super(`${name} ${threadId}`);
    }
  };
