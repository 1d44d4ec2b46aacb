/*
 * Loads the scanner modal and its texts together on demand, and registers the texts before it
 * hands over the component, so that the first render finds them.
 */
import { addTexts } from '../../foundation/texts/catalogs';
import { lazyScreen } from '../lazyScreen';
import type { scannerTexts } from '../texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    scanner: typeof scannerTexts;
  }
}

export const QrScannerModal = lazyScreen(async () => {
  const [{ QrScannerModal }, { scannerTexts }] = await Promise.all([import('./QrScannerModal'), import('../texts')]);
  addTexts({ scanner: scannerTexts });
  return QrScannerModal;
});
