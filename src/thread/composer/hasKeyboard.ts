/** Without one, giving a field the focus would cover half of the screen. */
export const hasKeyboard = (): boolean => !matchMedia('(pointer: coarse)').matches;
