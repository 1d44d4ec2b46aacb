import type { KeyboardEvent } from 'react';

/**
 * Whether the user pressed Enter. While they compose Chinese text, Enter belongs to the input method, which Safari reports only by the key
 * code 229.
 */
export const isEnter = ({ key, nativeEvent, keyCode }: KeyboardEvent): boolean =>
  key === 'Enter' && !nativeEvent.isComposing && keyCode !== 229;
