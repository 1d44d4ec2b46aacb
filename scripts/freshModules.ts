/** Test files share processes to save time. This gives each file fresh modules, the real clock and the real globals. */
import { threadId } from 'node:worker_threads';
import { vi } from 'vitest';

vi.resetModules();
vi.useRealTimers();
vi.unstubAllGlobals();

// Name the channels by thread. Otherwise tests in other threads would receive the messages between the tabs of this one.
const { BroadcastChannel } = globalThis;
if (BroadcastChannel.name === 'BroadcastChannel')
  globalThis.BroadcastChannel = class ChannelOfThread extends BroadcastChannel {
    constructor(name: string) {
      super(`${name} ${threadId}`);
    }
  };
