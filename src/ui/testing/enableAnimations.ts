import { afterAll } from 'vitest';
import { commands } from 'vitest/browser';

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Sets whether the browser tells pages that the user wants fewer animations. */
    emulateMotion(motion: 'no-preference' | 'reduce'): Promise<void>;
  }
}

/**
 * Switches on animations for all tests of a file. In other test files they are off, because without a graphics card, each step of an
 * animation takes as long as drawing the whole screen.
 */
export async function enableAnimations(): Promise<void> {
  afterAll(() => commands.emulateMotion('reduce'));
  await commands.emulateMotion('no-preference');
}
