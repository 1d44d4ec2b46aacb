import encodeQR from 'qr';
import { useMemo } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './QrImage.module.css';

export type QrImageProps = {
  value: string;
  /** Says what the QR code is for, for screen readers. */
  label: string;
  /** The width and height of the QR code in px. It is smaller on narrow screens. */
  size?: number;
  /** Draws the QR code in a light colour on a dark background. Only our own scanner is sure to read such codes. */
  glowing?: boolean;
};

/** The empty margin around a QR code, in squares of the code. Other scanners need four squares; our own needs only two. */
const QR_MARGIN_SQUARES = 4;
const OWN_SCANNER_QR_MARGIN_SQUARES = 2;

function draw(value: string, border: number): { modules: number; path: string } | null {
  let rows: boolean[][];
  try {
    // Long contents get less error correction, so that the squares stay large enough for a phone's camera.
    rows = encodeQR(value, 'raw', { ecc: value.length > 200 ? 'low' : 'medium', border });
  } catch {
    return null;
  }
  const path = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join('');
  return { modules: rows.length, path };
}

/** A QR code, dark on white in both themes, because many scanners read nothing else. */
export function QrImage({ value, label, size = 224, glowing = false }: QrImageProps) {
  const t = useT();
  const code = useMemo(
    () => draw(value, glowing ? OWN_SCANNER_QR_MARGIN_SQUARES : QR_MARGIN_SQUARES),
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
