/**
 * The settings section and the list of the account's devices. They are loaded as one file, because each separate file would make the app's
 * first script larger.
 */
export { DeviceManagerSheet } from './DeviceManagerSheet';
export { DevicesSection } from './DevicesSection';
export { companionTexts, deviceTexts } from './texts';
