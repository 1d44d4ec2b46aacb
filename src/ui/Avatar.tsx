import { useState } from 'react';
import { charactersOf } from '../foundation/characters';
import styles from './Avatar.module.css';
import { classes } from './classes';
import { PresenceDot } from './PresenceDot';

export type AvatarProps = {
  /** Gives the letter, and the colour when `seed` is missing. */
  name: string;
  /** Keeps the colour when the name changes; a DID, for example. */
  seed?: string;
  emoji?: string | null;
  /** The picture's address. While it is missing or cannot be loaded, the emoji or the letter shows. */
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

/** The letter's height, as a part of the frame's. */
const AVATAR_LETTER_RATIO = 0.42;
const EMOJI_RATIO = 0.52;

/** The "~" before a stranger's name is no part of it. */
export const avatarInitial = (name: string): string => charactersOf(name.trim().replace(/^~(?=.)/, ''))[0] ?? '?';

/** An ornament beside the name, so screen readers pass over the picture. */
export function Avatar({ name, seed = name, emoji, src, size = 48, online, group }: AvatarProps) {
  const [broken, setBroken] = useState<string | null>(null);
  const picture = src && src !== broken ? src : null;
  return (
    <span
      className={classes(styles.avatar, group && styles.group)}
      style={{ width: size, height: size, fontSize: Math.round(size * (emoji ? EMOJI_RATIO : AVATAR_LETTER_RATIO)) }}
    >
      <span className={styles.face} data-hue={picture ? undefined : hueOf(seed)} aria-hidden="true">
        {picture ? (
          <img src={picture} alt="" draggable={false} onError={() => setBroken(picture)} />
        ) : (
          emoji || avatarInitial(name)
        )}
      </span>
      {online && <PresenceDot size={Math.max(10, Math.round(size * 0.26))} className={styles.dot} />}
    </span>
  );
}
