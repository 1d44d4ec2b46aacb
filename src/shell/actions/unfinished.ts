/** What would end with the page. Whatever closes or reloads it asks here first. */
import type { Store } from '../../foundation/app';
import { isTransferring } from '../../messaging/files/transferProgress';

export type Unfinished = 'call' | 'voice' | 'drawing' | 'sheet' | 'file';

declare module '../../foundation/app' {
  interface Services {
    unfinished: {
      /** Null where the page may go without a word. */
      what(): Unfinished | null;
      /** The user was asked, and wants to leave it. */
      giveUp(): void;
    };
  }
}

export function createUnfinished({ store }: { store: Store }) {
  let isGivenUp = false;

  /** Where there is another tab, it goes on with files. Whoever has a file to fetch finds it only while the app is open. */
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
      // What was typed there, perhaps before the user was led elsewhere. A post is kept by itself.
      if (openSheets.some(({ isBegun, name }) => isBegun && name !== 'moments')) return 'sheet';
      return unstoredFiles || isFileUnderway() ? 'file' : null;
    },
    giveUp(): void {
      isGivenUp = true;
    },
  };
}
