/** A group whose history has split says so in its conversation, also when that is opened later. */
import type { App } from '../foundation/app';
import { appEventBus } from '../foundation/appEventBus';
import { normalizeDid } from '../foundation/did';

export const noteForks = ({ store }: App): (() => void) =>
  appEventBus.on('group:forked', ({ groupId, term, seqNum }) =>
    store.set('groupForks', (forks) => ({ ...forks, [normalizeDid(groupId)]: { term, seqNum } })),
  );
