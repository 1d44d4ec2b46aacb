import { createContext, useContext } from 'react';
import type { LayerStack } from './layers';

/** Provided by `OverlayRoot`: the stack of layers, and the elements in which they are drawn. */
export const OverlayContext = createContext<{
  layers: LayerStack;
  container: HTMLElement | null;
  /** The element that holds the content of `AboveLayers`. */
  aboveLayers: HTMLElement | null;
  locked: boolean;
} | null>(null);

export function useOverlayContext() {
  const value = useContext(OverlayContext);
  if (!value) throw new Error('used outside OverlayRoot');
  return value;
}
