import encodeQR from 'qr';
import { useMemo } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './QrImage.module.css';

export type QrImageProps = {
  value: string;
  /** What the code is for. */
  label: string;
  /** In px; it shrinks on narrow screens. */
  size?: number;
};

/** Scanners want a light margin of four modules around the code. */
const MARGIN = 4;

function draw(value: string): { modules: number; path: string } | null {
  let rows: boolean[][];
  try {
    // Long contents get fewer spare modules, so the code stays coarse enough for a phone's camera.
    rows = encodeQR(value, 'raw', { ecc: value.length > 200 ? 'low' : 'medium', border: MARGIN });
  } catch {
    return null;
  }
  const path = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join('');
  return { modules: rows.length, path };
}

/** Always dark on white, in both themes: many scanners read nothing else. */
export function QrImage({ value, label, size = 224 }: QrImageProps) {
  const t = useT();
  const code = useMemo(() => draw(value), [value]);
  if (!code) return <p role="alert">{t('ui.qrTooLong')}</p>;
  return (
    <svg
      role="img"
      aria-label={label}
      className={styles.code}
      width={size}
      height={size}
      viewBox={`0 0 ${code.modules} ${code.modules}`}
      shapeRendering="crispEdges"
    >
      <path d={code.path} fill="#000000" />
    </svg>
  );
}
