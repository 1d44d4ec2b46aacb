import { useEffect, useEffectEvent } from 'react';
import { useOverlayContext } from './useOverlayContext';

/** Escape and the phone's Back call this while `active`, unless something opened later takes them. */
export function useEscape(onEscape: () => void, active = true) {
  const { layers } = useOverlayContext();
  const leave = useEffectEvent(onEscape);
  useEffect(() => {
    if (!active) return;
    return layers.listen(() => leave()).leave;
  }, [layers, active]);
}
