import encodeQR from 'qr';
import { useMemo } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './QrImage.module.css';

export type QrImageProps = {
  value: string;
  /** A text for screen readers that says what the QR code is for. */
  label: string;
  /** The width and height of the QR code in px. On narrow screens, the code may be smaller. */
  size?: number;
  /**
   * Draws the QR code in a light colour on a dark background. Use this only for codes that this app scans, because other scanners may not
   * be able to read them.
   */
  glowing?: boolean;
};

/**
 * How wide the empty margin around a QR code is, counted in squares of the code. Other scanners need four squares, but the scanner of this
 * app needs only two.
 */
const QR_CODE_MARGIN_SQUARES = 4;
const QR_CODE_MARGIN_SQUARES_FOR_APP_SCANNER = 2;

function draw(value: string, border: number): { modules: number; path: string } | null {
  let rows: boolean[][];
  try {
    // The longer the content, the more squares a QR code has. So long contents get less error correction, to keep the squares large enough
    // for a phone's camera.
    rows = encodeQR(value, 'raw', { ecc: value.length > 200 ? 'low' : 'medium', border });
  } catch {
    return null;
  }
  const path = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join('');
  return { modules: rows.length, path };
}

/** A QR code. By default, it is dark on white even in the dark theme, because many scanners can read nothing else. */
export function QrImage({ value, label, size = 224, glowing = false }: QrImageProps) {
  const t = useT();
  const code = useMemo(
    () => draw(value, glowing ? QR_CODE_MARGIN_SQUARES_FOR_APP_SCANNER : QR_CODE_MARGIN_SQUARES),
    [value, glowing],
  );
  if (!code) return <p role="alert">{t('ui.qrTooLong')}</p>;
  return (
    <svg
      role="img"
      aria-label={label}
      className={styles.code}
      data-glowing={glowing || undefined}
      width={size}
      height={size}
      viewBox={`0 0 ${code.modules} ${code.modules}`}
      shapeRendering="crispEdges"
    >
      <path d={code.path} fill={glowing ? '#00f0ff' : '#000000'} />
    </svg>
  );
}
