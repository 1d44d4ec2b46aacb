/**
 * Whether the device has a real keyboard. False on touch screens, where focusing a text field would open a keyboard that covers half of the
 * screen.
 */
export const hasKeyboard = (): boolean => !matchMedia('(pointer: coarse)').matches;
