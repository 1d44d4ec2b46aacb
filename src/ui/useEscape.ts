import { useEffect, useEffectEvent } from 'react';
import { useOverlayContext } from './useOverlayContext';

/**
 * While `active` is true, calls `onEscape` when the user presses Escape or the phone's Back button, unless something that was opened later
 * handles the key. Set `isScreen` for something that replaces a whole screen: `onEscape` is then also called for the browser's Back button.
 */
export function useEscape(onEscape: () => void, active = true, isScreen = false) {
  const { layers } = useOverlayContext();
  const leave = useEffectEvent(onEscape);
  useEffect(() => {
    if (!active) return;
    return layers.listen(() => leave(), isScreen).leave;
  }, [layers, active, isScreen]);
}
