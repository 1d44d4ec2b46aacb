import type { Feature } from '../../foundation/features';
import { createFriendActions } from '../actions/friendActions';

declare module '../../foundation/sheets' {
  interface Sheets {
    addFriend: object;
    friendRequests: object;
    scanner: object;
  }
}

/** Finding people, and becoming friends. */
export const friends = {
  services: (app) => ({ friendActions: createFriendActions(app) }),
  sheets: {
    addFriend: () => import('./AddFriendSheet').then((module) => module.AddFriendSheet),
    friendRequests: () => import('./FriendRequestsSheet').then((module) => module.FriendRequestsSheet),
    scanner: () => import('./ScannerSheet').then((module) => module.ScannerSheet),
  },
} satisfies Feature;
