/** The start of the QR code that the old device shows when an account moves to a device next to it. All scanners of the app accept it. */
export const FACE_TO_FACE_TRANSFER_QR_CODE_PREFIX = 'halvex-sync://';
export const isPairingUri = (text: string): boolean => text.startsWith(FACE_TO_FACE_TRANSFER_QR_CODE_PREFIX);
