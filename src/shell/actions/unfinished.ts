/** Knows what would be lost if the page closed now. All code that closes or reloads the page asks here first. */
import type { Store } from '../../foundation/app';
import { isTransferring } from '../../messaging/files/transferProgress';

export type Unfinished = 'call' | 'voice' | 'drawing' | 'sheet' | 'file';

declare module '../../foundation/app' {
  interface Services {
    unfinished: {
      /** Returns what would be lost if the page closed now, such as a call or an unfinished upload. Null if nothing would. */
      what(): Unfinished | null;
      /**
       * Call this after the user has agreed to lose unfinished work. From then on, `what()` returns null, so nothing keeps the page from
       * closing.
       */
      giveUp(): void;
    };
  }
}

export function createUnfinished({ store }: { store: Store }) {
  let isGivenUp = false;

  /**
   * Whether files are being sent, or wait until another person fetches them. Only the leading tab sends files, so the other tabs may close.
   */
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
      // A sheet that the user has begun to fill in counts as unfinished work even while it is hidden. The one for a new post in Moments
      // does not count, because it stores the unfinished post itself.
      if (openSheets.some(({ isBegun, name }) => isBegun && name !== 'moments')) return 'sheet';
      return unstoredFiles || isFileUnderway() ? 'file' : null;
    },
    giveUp(): void {
      isGivenUp = true;
    },
  };
}
