/** The oldest browsers that the app supports. The build, its tests and the notice for users of older browsers read this list. */
export const oldestBrowsers = { Chrome: 112, Edge: 112, Firefox: 115, Safari: 16.2 };

/** The supported browsers in the form that the bundler expects, such as "chrome112". */
export const buildTarget = Object.entries(oldestBrowsers).map((one) => one.join('').toLowerCase());

/** CSS features that the oldest supported browsers have and older ones lack. A check in CSS also works where our scripts do not run. */
export const REQUIRED_CSS = '(animation-composition: add) and (color: color-mix(in srgb, red, red))';

export const isOldBrowser = (): boolean => !CSS.supports(REQUIRED_CSS);

export const browserNames = (): string =>
  Object.entries(oldestBrowsers)
    .map((one) => one.join(' '))
    .join(', ');
