/**
 * Test files share processes, since starting one costs more than most of them take. Each still begins with modules of its own, with
 * the real clock and the real globals.
 */
import { threadId } from 'node:worker_threads';
import { vi } from 'vitest';

vi.resetModules();
vi.useRealTimers();
vi.unstubAllGlobals();

// Those in other threads would hear what the tabs of this one tell each other.
const { BroadcastChannel } = globalThis;
if (BroadcastChannel.name === 'BroadcastChannel')
  globalThis.BroadcastChannel = class ChannelOfThread extends BroadcastChannel {
    constructor(name: string) {
      super(`${name} ${threadId}`);
    }
  };
