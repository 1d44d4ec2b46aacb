import { useEffect, useEffectEvent } from 'react';
import { useOverlayContext } from './useOverlayContext';

/**
 * Calls `onEscape` for Escape and the phone's Back while `active` is true, unless something that opened later handles them. Set `isScreen`
 * for something that replaces a whole screen: then the browser's Back calls this, too.
 */
export function useEscape(onEscape: () => void, active = true, isScreen = false) {
  const { layers } = useOverlayContext();
  const leave = useEffectEvent(onEscape);
  useEffect(() => {
    if (!active) return;
    return layers.listen(() => leave(), isScreen).leave;
  }, [layers, active, isScreen]);
}
