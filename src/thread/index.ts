import type { App } from '../foundation/app';
import { sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import type { ChatMessage, Did, MessageId } from '../foundation/records';
import type { Place } from './cards/mapLinks';
import { GalleryMenuEntry } from './media/GalleryMenuEntry';
import type { MediaOfMessage } from './media/PictureViewer';
import { SearchMenuEntry } from './SearchMenuEntry';
import type { chatActionsTexts, mapsTexts, remarkTexts } from './texts';

declare module '../foundation/sheets' {
  interface Sheets {
    messageMenu: { did: Did; message: ChatMessage };
    /** A sheet in which the user chooses the conversation to which messages are forwarded. */
    forward: { did: Did; messages: readonly ChatMessage[] };
    /** A sheet that shows who has read a message that the user sent to a group. */
    readReceipts: { did: Did; msgId: MessageId };
    remark: { did: Did };
    attach: { did: Did };
    /** A dialog for files that are too large for the gateway. Asks the user whether to offer them to the conversation. */
    offerFiles: { did: Did; files: readonly File[] };
    picture: MediaOfMessage;
    gallery: { did: Did };
    maps: { place: Place };
  }
}
declare module '../foundation/app' {
  interface AppState {
    /** In which conversation the user searches, and for which text; null while no search is open. */
    threadSearch: { did: Did; query: string } | null;
  }
}
declare module '../foundation/texts/catalogs' {
  interface FeatureTexts {
    maps: typeof mapsTexts;
    remark: typeof remarkTexts;
    chatActions: typeof chatActionsTexts;
  }
}

/** The open conversation and the actions on its messages. */
export const conversation = {
  state: () => ({ threadSearch: null }),
  sessionServices: async () => {
    const { createMessageActions } = await import('./row/messageActions');
    return (app: App) => ({ messageActions: createMessageActions({ ...app, now: sharedNow }) });
  },
  texts: () =>
    import('./texts').then((texts) => ({
      maps: texts.mapsTexts,
      remark: texts.remarkTexts,
      chatActions: texts.chatActionsTexts,
    })),
  life: () => import('./conversationLife').then(({ conversationLife }) => conversationLife),
  sheets: {
    messageMenu: () => import('./sheets/MessageActionSheet').then((module) => module.MessageActionSheet),
    forward: () => import('./sheets/ForwardPickerSheet').then((module) => module.ForwardPickerSheet),
    readReceipts: () => import('./sheets/GroupReadReceiptModal').then((module) => module.GroupReadReceiptModal),
    remark: () => import('./sheets/ContactRemarkSheet').then((module) => module.ContactRemarkSheet),
    attach: () => import('./composer/AttachSheet').then((module) => module.AttachSheet),
    offerFiles: () => import('./composer/OfferFilesDialog').then((module) => module.OfferFilesDialog),
    picture: () => import('./media/PictureViewer').then((module) => module.PictureViewer),
    gallery: () => import('./media/GallerySheet').then((module) => module.GallerySheet),
    maps: () => import('./cards/MapChooserDialog').then((module) => module.MapChooserDialog),
  },
  chatMenu: () => ({ gallery: GalleryMenuEntry, search: SearchMenuEntry }),
} satisfies Feature;
