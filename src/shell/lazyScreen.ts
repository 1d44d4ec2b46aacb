import { type ComponentType, lazy } from 'react';

/** A screen in a file of its own, fetched when it is first drawn, or earlier by `preload`. */
export const lazyScreen = <P>(load: () => Promise<ComponentType<P>>) =>
  Object.assign(
    lazy(async () => ({ default: await load() })),
    { preload: load },
  );
