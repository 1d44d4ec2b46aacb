import type { KeyboardEvent } from 'react';

/**
 * Whether the user pressed Enter to confirm something. While they compose Chinese text, Enter belongs to the input method. In Safari, only
 * the key code 229 shows this.
 */
export const isEnter = ({ key, nativeEvent, keyCode }: KeyboardEvent): boolean =>
  key === 'Enter' && !nativeEvent.isComposing && keyCode !== 229;
