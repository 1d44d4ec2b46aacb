import type { Store } from '../foundation/app';

/** Waits until all messages are loaded, because nothing can be sent before. Also ends when the user signs out. */
export function whenLoaded(store: Store): Promise<void> {
  const { myIdentity: me, storedStateLoaded } = store.get();
  if (storedStateLoaded) return Promise.resolve();
  return new Promise((done) => {
    const stop = store.subscribe(() => {
      const { storedStateLoaded, myIdentity } = store.get();
      if (!storedStateLoaded && myIdentity?.did === me?.did) return;
      stop();
      // The services of the account are ready a moment after `storedStateLoaded` has changed. So wait until the code that runs now has
      // finished.
      setTimeout(done);
    });
  });
}
