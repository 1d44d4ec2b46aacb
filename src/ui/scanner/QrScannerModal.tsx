/*
 * Draws a full-screen QR scanner, with the camera picture behind a header, a viewfinder and a
 * button that reads a code from a picture file instead. The outer component provides the layer and
 * keeps `onClose` for it; all other options go through the inner component to `useQrScanner`. That
 * hook supplies the video ref and the state of torch, camera and reading, and the inner component
 * turns them into elements.
 */
import { Flashlight, FlashlightOff, Image, X } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { chooseFile } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../Banner';
import { Button } from '../Button';
import { FullScreenLayer } from '../FullScreenLayer';
import { IconButton } from '../IconButton';
import { Spinner } from '../Spinner';
import { useCloseLayer } from '../useLayer';
import styles from './QrScannerModal.module.css';
import { useQrScanner } from './useQrScanner';

export type QrScannerModalProps = {
  /** Called once, with the text of the first QR code that was accepted. The caller then has to close the scanner. */
  onScan(text: string): void;
  /**
   * Given to the layer only. The close button in the header reaches it through the layer, not
   * directly.
   */
  onClose(): void;
  /** Returns whether this is a QR code that the scanner is looking for. The scanner ignores all others. */
  accepts?(text: string): boolean;
};

/** A scanner for QR codes, which shows the picture of the camera in the whole window. */
export function QrScannerModal({ onClose, ...options }: QrScannerModalProps) {
  const t = useT();
  return (
    <FullScreenLayer label={t('scanner.title')} stage onClose={onClose}>
      <Scanner {...options} />
    </FullScreenLayer>
  );
}

/**
 * Separate from the modal because `useCloseLayer` has to be called inside the layer that it
 * closes.
 */
function Scanner(options: Omit<QrScannerModalProps, 'onClose'>) {
  const t = useT();
  const close = useCloseLayer();
  // `video` has to be attached to the video element below, which is how the hook gets hold of it.
  const { video, torch, problem, hasCamera, isReading, readPicture } = useQrScanner(options);

  async function choosePicture() {
    Haptics.light();
    const file = await chooseFile('image/*');
    // Without a chosen file there is nothing to read, and the scanner stays as it was.
    if (file) await readPicture(file);
  }

  // While a picture is read, `isReading` marks the whole view as busy, shows the spinner and gives
  // the button its busy text. The empty span in the header takes the place of the torch button
  // when no torch is offered.
  return (
    <div className={styles.scanner} aria-busy={isReading}>
      <video ref={video} className={styles.picture} playsInline muted />
      <div className={styles.view}>{hasCamera && <ScanViewfinder />}</div>
      <header className={styles.header}>
        <IconButton
          label={t('common.close')}
          onClick={() => {
            Haptics.light();
            // Closes by way of the layer, so this button and the layer's other ways of closing end
            // in the same `onClose`.
            close();
          }}
        >
          <X size={24} />
        </IconButton>
        <h2 className={styles.title}>{t('scanner.title')}</h2>
        {torch.isOffered ? (
          <IconButton
            label={t(torch.isOn ? 'scanner.torchOff' : 'scanner.torchOn')}
            pressed={torch.isOn}
            onClick={() => void torch.toggle()}
          >
            {torch.isOn ? <Flashlight size={22} /> : <FlashlightOff size={22} />}
          </IconButton>
        ) : (
          <span className={styles.noTorch} />
        )}
      </header>
      {problem && (
        <div className={styles.problem}>
          <Banner tone="warning">{problem}</Banner>
        </div>
      )}
      {isReading && (
        <div className={styles.reading}>
          <Spinner size={32} />
        </div>
      )}
      <footer className={styles.footer}>
        <Button
          icon={<Image size={18} />}
          busy={isReading && t('scanner.processing')}
          onClick={() => void choosePicture()}
        >
          {t('scanner.album')}
        </Button>
      </footer>
    </div>
  );
}

/**
 * Drawn only while there is a camera, because the frame and the hint make no sense without its
 * picture.
 */
const ScanViewfinder = () => {
  const t = useT();
  return (
    <>
      <div className={styles.frame}>
        <span className={styles.line} />
      </div>
      <p className={styles.hint}>{t('scanner.hint')}</p>
    </>
  );
};
