import { useServices, useStore } from '../../foundation/app';
import { QrScannerModal } from '../../ui';
import { createScanActions } from '../actions/scanActions';

/** Scans a QR code, most often that of a new friend. */
export function ScannerSheet({ onClose }: { onClose(): void }) {
  const store = useStore();
  const services = useServices();
  function take(text: string) {
    onClose();
    void createScanActions({ store, services }).handleQrScanResult(text);
  }
  return <QrScannerModal onScan={take} onClose={onClose} />;
}
