import { afterAll } from 'vitest';
import { commands } from 'vitest/browser';

declare module 'vitest/browser' {
  interface BrowserCommands {
    /** Sets whether the browser asks pages for reduced motion. */
    emulateMotion(motion: 'no-preference' | 'reduce'): Promise<void>;
  }
}

/**
 * Turns on animations for the tests of a file. In all other tests they are off, because without a graphics card each step of an animation
 * takes as long as drawing a whole screen.
 */
export async function enableAnimations(): Promise<void> {
  afterAll(() => commands.emulateMotion('reduce'));
  await commands.emulateMotion('no-preference');
}
