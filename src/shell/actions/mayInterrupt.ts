/** Whether a sheet may open by itself: over a list that nobody types into, and over nothing else. */
import type { Services, Store } from '../../foundation/app';
import { isHere } from '../../foundation/sheets';
import { isTyping } from '../../ui/isTyping';

declare module '../../foundation/app' {
  interface Services {
    mayInterrupt(): boolean;
  }
}

/** How often a question that has to wait looks again. */
const LOOK_EVERY_MS = 500;

type Deps = { store: Store; services: Pick<Services, 'overlays'> };

export const createMayInterrupt =
  ({ store, services }: Deps) =>
  (): boolean => {
    const { inThread, callUi, meetingUi, openSheets: all } = store.get();
    const openSheets = all.filter((sheet) => isHere(store.get(), sheet));
    // Somebody new is shown around first, and what opens meanwhile waits for that.
    if (openSheets.some(({ name }) => name === 'onboarding')) return true;
    return (
      !inThread && !callUi && !meetingUi && !openSheets.length && !isTyping() && !services.overlays.layers.isCovering()
    );
  };

/** Resolves once a question that opens by itself interrupts nothing. */
export async function waitForQuietMoment({ mayInterrupt }: Pick<Services, 'mayInterrupt'>): Promise<void> {
  while (!mayInterrupt()) await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
}
