import type { App } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import type { GroupId } from '../../foundation/records';
import type { whiteboardTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    /** `chatId` is the group of the meeting, normalised. The board keeps it until it is closed. */
    whiteboard: { chatId: GroupId; chatName: string };
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    whiteboard: typeof whiteboardTexts;
  }
}

/** What the people of a meeting draw together. */
export const whiteboard = {
  texts: () => import('./texts').then(({ whiteboardTexts }) => ({ whiteboard: whiteboardTexts })),
  sessionServices: async () => {
    const { createWhiteboardSyncHub } = await import('./WhiteboardSyncHub');
    return (_app: App) => ({ whiteboardHub: createWhiteboardSyncHub() });
  },
  sheets: { whiteboard: () => import('./WhiteboardModal').then((module) => module.WhiteboardModal) },
} satisfies Feature;
