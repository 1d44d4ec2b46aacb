/** False on touch screens. There, focusing a text field would open a keyboard that covers half of the screen. */
export const hasKeyboard = (): boolean => !matchMedia('(pointer: coarse)').matches;
