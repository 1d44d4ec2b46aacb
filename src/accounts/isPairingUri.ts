/** The start of the QR code that the old device shows when an account moves to a device next to it. All scanners of the app accept it. */
export const PAIRING_SCHEME = 'halvex-sync://';
export const isPairingUri = (text: string): boolean => text.startsWith(PAIRING_SCHEME);
