import { afterAll } from 'vitest';
import { commands } from 'vitest/browser';

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Sets how much may move on the page in which the tests run. */
    emulateMotion(motion: 'no-preference' | 'reduce'): Promise<void>;
  }
}

/**
 * Tests of what moves call this. In all others nothing does, as for people who want it so: without a graphics card each
 * step of an animation costs as much as a screen.
 */
export async function letMove(): Promise<void> {
  afterAll(() => commands.emulateMotion('reduce'));
  await commands.emulateMotion('no-preference');
}
