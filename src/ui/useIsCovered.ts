import { useEffect, useState } from 'react';
import { useOverlayContext } from './useOverlayContext';

/** Whether another layer has opened above the layer that contains this component. */
export function useIsCovered(): boolean {
  const { layers } = useOverlayContext();
  const [isCovered, setCovered] = useState(false);
  useEffect(() => {
    // The layer that contains this component is already open at this moment, and is the topmost one.
    const own = layers.top();
    setCovered(false);
    return layers.subscribe(() => setCovered(layers.top() !== own));
  }, [layers]);
  return isCovered;
}
