import type { FriendRequest } from '../../foundation/records';

/** The text for the user's own friend request: whether it waits to be sent, or for an answer. */
export const stateOfRequest = ({ unsent }: FriendRequest) => (unsent ? 'toast.friendQueued' : 'friends.waiting');
