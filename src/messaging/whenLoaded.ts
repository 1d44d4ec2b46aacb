import type { Store } from '../foundation/app';

/** A chat opens before all messages are read, and nothing can be sent until they are. Whoever signs out waits no longer. */
export function whenLoaded(store: Store): Promise<void> {
  const { myIdentity: me, storedStateLoaded } = store.get();
  if (storedStateLoaded) return Promise.resolve();
  return new Promise((done) => {
    const stop = store.subscribe(() => {
      const { storedStateLoaded, myIdentity } = store.get();
      if (!storedStateLoaded && myIdentity?.did === me?.did) return;
      stop();
      // The session begins in the same moment.
      setTimeout(done);
    });
  });
}
