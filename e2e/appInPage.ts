/** Gives tests access to the app's store and services in a page, for what no screen shows or offers. */
import type { JSHandle, Page } from 'playwright';
import type { Services, Store } from '../src/foundation/app';

export type AppInPage = { store: Store; services: Services };
type Fiber = { child: Fiber | null; memoizedProps: { value?: Partial<AppInPage> } | null };

/** Reads store and services from React's tree of components. Waits until all stored messages have loaded. */
export async function appIn(page: Page): Promise<JSHandle<AppInPage>> {
  return page.evaluateHandle(async () => {
    const root = document.getElementById('root') as Record<string, { stateNode: { current: Fiber } }> | null;
    if (!root) throw new Error(`There is no app at ${location.href}`);
    const key = Object.keys(root).find((name) => name.startsWith('__reactContainer$'))!;
    let fiber: Fiber | null = root[key]!.stateNode.current;
    while (fiber && !fiber.memoizedProps?.value?.store) fiber = fiber.child;
    const app = fiber!.memoizedProps!.value as AppInPage;
    const isLoading = () => app.store.get().myIdentity && !app.store.get().storedStateLoaded;
    let stopLooking = () => {};
    await new Promise<void>((done) => {
      const look = () => isLoading() || done();
      stopLooking = app.store.subscribe(look);
      look();
    });
    stopLooking();
    return app;
  });
}
