import { useEffect, useState } from 'react';
import { useOverlayContext } from './useOverlayContext';

/** Whether something has opened above the layer that this stands in. */
export function useIsCovered(): boolean {
  const { layers } = useOverlayContext();
  const [isCovered, setCovered] = useState(false);
  useEffect(() => {
    // A layer takes its place before anything is drawn in it.
    const own = layers.top();
    setCovered(false);
    return layers.subscribe(() => setCovered(layers.top() !== own));
  }, [layers]);
  return isCovered;
}
