import type { KeyboardEvent } from 'react';

/** Not the Enter that ends the composing of Chinese, which belongs to the keyboard. (Safari says so by code 229 only.) */
export const isEnter = ({ key, nativeEvent, keyCode }: KeyboardEvent): boolean =>
  key === 'Enter' && !nativeEvent.isComposing && keyCode !== 229;
