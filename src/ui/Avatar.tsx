import { useState } from 'react';
import styles from './Avatar.module.css';
import { classes } from './classes';
import { PresenceDot } from './PresenceDot';

export type AvatarProps = {
  /** Gives the initials, and the colour when `seed` is missing. */
  name: string;
  /** Keeps the colour when the name changes; a DID, for example. */
  seed?: string;
  emoji?: string | null;
  /** The picture's address. While it is missing or cannot be loaded, the emoji or the initials show. */
  src?: string | null;
  /** In px. */
  size?: number;
  online?: boolean;
  /** Groups and channels are rounded squares. */
  group?: boolean;
};

const HUES = 8;

function hueOf(seed: string): number {
  let sum = 0;
  for (const char of seed) sum = (sum * 31 + (char.codePointAt(0) ?? 0)) % 9973;
  return sum % HUES;
}

const segments = new Intl.Segmenter();
/** Lists draw many: only what may be longer than one unit is worth the slow way. */
const firstLetter = (word: string) =>
  /^\w(?!\p{M})/u.test(word) ? word[0]! : (segments.segment(word)[Symbol.iterator]().next().value?.segment ?? '');

/** "Ada Lovelace" gives AL, "小明" gives 小. */
export function initialsOf(name: string): string {
  const words = name.trim().split(/\s+/);
  const [first = '', last = ''] = [words[0], words.length > 1 ? words.at(-1) : ''];
  return (firstLetter(first) + (/^[\p{Script=Latin}]/u.test(last) ? firstLetter(last) : '')).toUpperCase() || '?';
}

/** An ornament beside the name, so screen readers pass over the picture. */
export function Avatar({ name, seed = name, emoji, src, size = 48, online, group }: AvatarProps) {
  const [broken, setBroken] = useState<string | null>(null);
  const picture = src && src !== broken ? src : null;
  return (
    <span
      className={classes(styles.avatar, group && styles.group)}
      style={{ width: size, height: size, fontSize: size * (emoji ? 0.52 : 0.38) }}
    >
      <span className={styles.face} data-hue={picture ? undefined : hueOf(seed)} aria-hidden="true">
        {picture ? (
          <img src={picture} alt="" draggable={false} onError={() => setBroken(picture)} />
        ) : (
          emoji || initialsOf(name)
        )}
      </span>
      {online && <PresenceDot online size={Math.max(10, Math.round(size * 0.26))} className={styles.dot} />}
    </span>
  );
}
