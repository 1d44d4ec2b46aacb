import type { App } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import type { Invitation } from '../session/openingLink';
import { AddFriendMenuEntry } from './AddFriendMenuEntry';

declare module '../../foundation/sheets' {
  interface Sheets {
    invitation: Invitation;
    addFriend: object;
    /**
     * The sheet with the friend requests. `hadRequests` is true if it opens because of a certain request, which may be answered before the
     * sheet is drawn.
     */
    friendRequests: { hadRequests?: boolean };
    scanner: object;
  }
}

const SEND_UNSENT_FRIEND_REQUESTS_AFTER_LOGIN_MS = 1_200;

/** The feature for finding people, and for friend requests. */
export const friends = {
  sessionServices: async () => {
    const { createFriendActions } = await import('../actions/friendActions');
    return (app: App) => ({ friendActions: createFriendActions(app) });
  },
  life: async () => {
    const { learnHandles } = await import('./learnHandles');
    return (app) => {
      const { services } = app;
      const send = () => void services.friendActions.sendWaitingRequests();
      return {
        // Send waiting requests also when the gateway has stored the user's keys, because other people need these to answer.
        start: () => [services.ownKeys.onStored(send)],
        login() {
          const timer = setTimeout(send, SEND_UNSENT_FRIEND_REQUESTS_AFTER_LOGIN_MS);
          return [() => clearTimeout(timer), learnHandles(app)];
        },
      };
    };
  },
  chatMenu: () => ({ addFriend: AddFriendMenuEntry }),
  sheets: {
    invitation: () => import('./InvitationSheet').then((module) => module.InvitationSheet),
    addFriend: () => import('./AddFriendSheet').then((module) => module.AddFriendSheet),
    friendRequests: () => import('./FriendRequestsSheet').then((module) => module.FriendRequestsSheet),
    scanner: () => import('./ScannerSheet').then((module) => module.ScannerSheet),
  },
} satisfies Feature;
