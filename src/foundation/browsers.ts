/**
 * The oldest browsers that the app is for. All of the last three years are newer, and so is what still gets repairs on old machines.
 * The build and its check ask here, and so does what people read whose browser is older.
 */
export const oldestBrowsers = { Chrome: 112, Edge: 112, Firefox: 115, Safari: 16.2 };

/** As the bundler wants to hear it. */
export const buildTarget = Object.entries(oldestBrowsers).map((one) => one.join('').toLowerCase());

/** These came with just them. Only CSS can be asked where no script of ours runs. */
export const NEW_ENOUGH = '(animation-composition: add) and (color: color-mix(in srgb, red, red))';

export const isOldBrowser = (): boolean => !CSS.supports(NEW_ENOUGH);

export const browserNames = (): string =>
  Object.entries(oldestBrowsers)
    .map((one) => one.join(' '))
    .join(', ');
