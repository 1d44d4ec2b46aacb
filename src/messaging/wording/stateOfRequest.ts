import type { FriendRequest } from '../../foundation/records';

/** What the user reads of a request of their own: nobody can accept what has yet to leave. */
export const stateOfRequest = ({ unsent }: FriendRequest) => (unsent ? 'toast.friendQueued' : 'friends.waiting');
