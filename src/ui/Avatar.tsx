import { useState } from 'react';
import { charactersOf } from '../foundation/characters';
import styles from './Avatar.module.css';
import { classes } from './classes';
import { PresenceDot } from './PresenceDot';

export type AvatarProps = {
  /**
   * The name of the person or group, whose first letter the avatar shows. Without a `seed`, the name also decides which colour the avatar
   * has.
   */
  name: string;
  /** A text that decides which colour the avatar has. With a DID, the colour stays the same when the name changes. */
  seed?: string;
  emoji?: string | null;
  /**
   * The address of the profile picture. If there is none, or it cannot be loaded, the avatar shows the emoji or the first letter of the
   * name.
   */
  src?: string | null;
  /** The avatar's width and height in px. */
  size?: number;
  online?: boolean;
  /** Whether the avatar belongs to a group or channel. It is then a rounded square instead of a circle. */
  group?: boolean;
};

const AVATAR_COLOUR_COUNT = 8;

function hueOf(seed: string): number {
  let sum = 0;
  for (const char of seed) sum = (sum * 31 + (char.codePointAt(0) ?? 0)) % 9973;
  return sum % AVATAR_COLOUR_COUNT;
}

/** The height of the letter or emoji in an avatar, divided by the height of the avatar. */
const INITIAL_LETTER_TO_AVATAR_HEIGHT_RATIO = 0.42;
const EMOJI_TO_AVATAR_HEIGHT_RATIO = 0.52;

/** The first letter of a name, without the "~" that marks the names of strangers. */
export const avatarInitial = (name: string): string => charactersOf(name.trim().replace(/^~(?=.)/, ''))[0] ?? '?';

/** Screen readers skip the avatar, because the name stands next to it. */
export function Avatar({ name, seed = name, emoji, src, size = 48, online, group }: AvatarProps) {
  const [broken, setBroken] = useState<string | null>(null);
  const picture = src && src !== broken ? src : null;
  return (
    <span
      className={classes(styles.avatar, group && styles.group)}
      style={{
        width: size,
        height: size,
        fontSize: Math.round(size * (emoji ? EMOJI_TO_AVATAR_HEIGHT_RATIO : INITIAL_LETTER_TO_AVATAR_HEIGHT_RATIO)),
      }}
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
