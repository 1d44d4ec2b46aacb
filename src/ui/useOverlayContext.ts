import { createContext, useContext } from 'react';
import type { LayerStack } from './layers';

/** Given by OverlayRoot: where layers are drawn, and in which order. */
export const OverlayContext = createContext<{
  layers: LayerStack;
  container: HTMLElement | null;
  /** See `AboveLayers`. */
  aboveLayers: HTMLElement | null;
  locked: boolean;
} | null>(null);

export function useOverlayContext() {
  const value = useContext(OverlayContext);
  if (!value) throw new Error('used outside OverlayRoot');
  return value;
}
