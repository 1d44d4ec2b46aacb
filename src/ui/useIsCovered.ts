import { useEffect, useState } from 'react';
import { useOverlayContext } from './useOverlayContext';

/** Whether another layer has opened above the layer in which this component is. */
export function useIsCovered(): boolean {
  const { layers } = useOverlayContext();
  const [isCovered, setCovered] = useState(false);
  useEffect(() => {
    // When this effect runs, the layer in which this component is has just opened, so it is the topmost one.
    const own = layers.top();
    setCovered(false);
    return layers.subscribe(() => setCovered(layers.top() !== own));
  }, [layers]);
  return isCovered;
}
