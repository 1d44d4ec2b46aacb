/**
 * Whether a sheet that the user did not ask for may open: not over a conversation, call or other sheet (except the introduction for new
 * users), and not while the user types.
 */
import type { Services, Store } from '../../foundation/app';
import { isSheetVisible } from '../../foundation/sheets';
import { isTyping } from '../../ui/isTyping';

declare module '../../foundation/app' {
  interface Services {
    mayInterrupt(): boolean;
  }
}

const CHECK_IF_WAITING_SHEET_MAY_OPEN_INTERVAL_MS = 500;

type Deps = { store: Store; services: Pick<Services, 'overlays'> };

export const createMayInterrupt =
  ({ store, services }: Deps) =>
  (): boolean => {
    const { inThread, callUi, meetingUi, openSheets: all } = store.get();
    const openSheets = all.filter((sheet) => isSheetVisible(store.get(), sheet));
    // A new user sees the introduction first. Sheets that open meanwhile wait behind it.
    if (openSheets.some(({ name }) => name === 'onboarding')) return true;
    return (
      !inThread && !callUi && !meetingUi && !openSheets.length && !isTyping() && !services.overlays.layers.isCovering()
    );
  };

/** Resolves as soon as a sheet that the user did not ask for may open. */
export async function waitForQuietMoment({ mayInterrupt }: Pick<Services, 'mayInterrupt'>): Promise<void> {
  while (!mayInterrupt())
    await new Promise((resolve) => setTimeout(resolve, CHECK_IF_WAITING_SHEET_MAY_OPEN_INTERVAL_MS));
}
