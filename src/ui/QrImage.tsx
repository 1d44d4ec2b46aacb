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
  /** Light on dark, for codes that only our own scanner reads. */
  glowing?: boolean;
};

/** Scanners want a margin of four modules around the code; ours makes do with two. */
const MARGIN = 4;
const GLOWING_MARGIN = 2;

function draw(value: string, border: number): { modules: number; path: string } | null {
  let rows: boolean[][];
  try {
    // Long contents get fewer spare modules, so the code stays coarse enough for a phone's camera.
    rows = encodeQR(value, 'raw', { ecc: value.length > 200 ? 'low' : 'medium', border });
  } catch {
    return null;
  }
  const path = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join('');
  return { modules: rows.length, path };
}

/** The same in both themes. Dark on white, since many scanners read nothing else. */
export function QrImage({ value, label, size = 224, glowing = false }: QrImageProps) {
  const t = useT();
  const code = useMemo(() => draw(value, glowing ? GLOWING_MARGIN : MARGIN), [value, glowing]);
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
