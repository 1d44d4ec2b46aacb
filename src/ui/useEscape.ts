import { useEffect, useEffectEvent } from 'react';
import { useOverlayContext } from './useOverlayContext';

/**
 * Escape and the phone's Back call this while `active`, unless something opened later takes them. The browser's Back does, too,
 * when `isScreen` says that it has taken the place of a screen.
 */
export function useEscape(onEscape: () => void, active = true, isScreen = false) {
  const { layers } = useOverlayContext();
  const leave = useEffectEvent(onEscape);
  useEffect(() => {
    if (!active) return;
    return layers.listen(() => leave(), isScreen).leave;
  }, [layers, active, isScreen]);
}
