/*
 * Registers the conversation menu as a feature: its sheets, texts and actions, each loaded by a
 * dynamic import when its function is called. The module declarations add the matching types to
 * shared interfaces, so that other code can use these names with type checks.
 */
import type { ComponentType } from 'react';
import type { App } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import type { Contact, Did } from '../../foundation/records';
import type { expireTexts } from './texts';

/**
 * Merged into the shared interface by TypeScript. The values are the parameters that a caller has
 * to pass when it opens the sheet.
 */
declare module '../../foundation/sheets' {
  interface Sheets {
    chatMenu: { did: Did };
    expireTimer: { did: Did };
  }
}

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    expire: typeof expireTexts;
  }
}

declare module '../../foundation/features' {
  interface ExtensionPoints {
    /** Entries that features add to the menu of a conversation. An entry that does not apply there draws nothing. */
    chatMenu: { readonly [name: string]: ComponentType<{ contact: Contact }> };
  }
}

/** The menu of a conversation. */
export const chatMenu = {
  sessionServices: async () => {
    const { createConversationActions } = await import('../actions/conversationActions');
    return (app: App) => ({ conversationActions: createConversationActions(app) });
  },
  // The key has to match the one declared for the feature texts above.
  texts: () => import('./texts').then(({ expireTexts }) => ({ expire: expireTexts })),
  sheets: {
    chatMenu: () => import('./SessionMenuSheet').then((module) => module.SessionMenuSheet),
    expireTimer: () => import('./ExpireTimerSheet').then((module) => module.ExpireTimerSheet),
  },
} satisfies Feature;
