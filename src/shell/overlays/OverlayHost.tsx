import { Suspense } from 'react';
import { useApp, useStore } from '../../foundation/app';
import { emptyViewState } from '../state/viewState';
import { type Overlay, overlayTable } from './overlayTable';

/** Draws whatever is open. Each sheet waits for its file by itself, so a slow one hides no other. */
export const OverlayHost = () => overlayTable.map((overlay) => <Slot key={overlay.key} overlay={overlay} />);

function Slot({ overlay: { key, Sheet } }: { overlay: Overlay }) {
  const store = useStore();
  const target = useApp((state) => state[key]);
  if (!target) return null;
  // While one menu still moves out, the next may be open already.
  const close = () => store.set(key, (now: unknown) => (now === target ? emptyViewState[key] : now) as never);
  return (
    <Suspense>
      <Sheet key={String(target)} target={target} onClose={close} />
    </Suspense>
  );
}
