/** What the Me tab shows of devices. In one file, since each further one costs the first script a name. */
export { DeviceManagerSheet } from './DeviceManagerSheet';
export { DevicesSection } from './DevicesSection';
export { companionTexts, deviceTexts } from './texts';
