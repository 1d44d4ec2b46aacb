/** How the code begins that the old device shows for a face-to-face transfer. Any scanner of the app may meet it. */
export const PAIRING_SCHEME = 'halvex-sync://';
export const isPairingUri = (text: string): boolean => text.startsWith(PAIRING_SCHEME);
