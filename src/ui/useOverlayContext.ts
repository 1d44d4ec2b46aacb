import { createContext, useContext } from 'react';
import type { LayerStack } from './layers';

/** What `OverlayRoot` provides to all components: the stack of layers, and the elements in which layers are drawn. */
export const OverlayContext = createContext<{
  layers: LayerStack;
  container: HTMLElement | null;
  /** The element in which `AboveLayers` draws its content. */
  aboveLayers: HTMLElement | null;
  locked: boolean;
} | null>(null);

export function useOverlayContext() {
  const value = useContext(OverlayContext);
  if (!value) throw new Error('used outside OverlayRoot');
  return value;
}
