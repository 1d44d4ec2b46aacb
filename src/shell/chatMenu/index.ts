import type { ComponentType } from 'react';
import type { App } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import type { Contact, Did } from '../../foundation/records';
import type { expireTexts } from './texts';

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
  interface Rooms {
    /** Entries of a conversation's menu, after the first; one that does not apply draws nothing. */
    chatMenu: { readonly [name: string]: ComponentType<{ contact: Contact }> };
  }
}

/** What can be done with a whole conversation. */
export const chatMenu = {
  sessionServices: async () => {
    const { createConversationActions } = await import('../actions/conversationActions');
    return (app: App) => ({ conversationActions: createConversationActions(app) });
  },
  texts: () => import('./texts').then(({ expireTexts }) => ({ expire: expireTexts })),
  sheets: {
    chatMenu: () => import('./SessionMenuSheet').then((module) => module.SessionMenuSheet),
    expireTimer: () => import('./ExpireTimerSheet').then((module) => module.ExpireTimerSheet),
  },
} satisfies Feature;
