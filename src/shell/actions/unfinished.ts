/** Knows what would be lost if the page closed now. All code that closes or reloads the page asks here first. */
import type { Store } from '../../foundation/app';
import { isTransferring } from '../../messaging/files/transferProgress';

export type Unfinished = 'call' | 'voice' | 'drawing' | 'sheet' | 'file';

declare module '../../foundation/app' {
  interface Services {
    unfinished: {
      /** Null if nothing would be lost. */
      what(): Unfinished | null;
      /** The user was asked, and accepts the loss. */
      giveUp(): void;
    };
  }
}

export function createUnfinished({ store }: { store: Store }) {
  let isGivenUp = false;

  /** Files are being sent, or nobody has fetched an offered file yet. Other tabs may close, since the leading tab does this. */
  function isFileUnderway(): boolean {
    const { offeredFiles, isCryptoLeader } = store.get();
    const isAwaited = Object.values(offeredFiles).some(({ fetched }) => !Object.keys(fetched).length);
    return isCryptoLeader && (isAwaited || isTransferring(store.get()));
  }

  return {
    what(): Unfinished | null {
      const { callUi, meetingUi, isRecording, hasDrawing, openSheets, unstoredFiles } = store.get();
      if (isGivenUp) return null;
      if (callUi || meetingUi) return 'call';
      if (isRecording) return 'voice';
      if (hasDrawing) return 'drawing';
      // Text in a sheet, which may be hidden now. A post for Moments is stored by itself.
      if (openSheets.some(({ isBegun, name }) => isBegun && name !== 'moments')) return 'sheet';
      return unstoredFiles || isFileUnderway() ? 'file' : null;
    },
    giveUp(): void {
      isGivenUp = true;
    },
  };
}
