import type { ReactNode } from 'react';
import { Avatar } from '../../ui';
import styles from './PersonHead.module.css';

type Props = {
  name: string;
  did: string;
  emoji?: string;
  group?: boolean;
  /** The picture to show. If it is missing, a picture is made from the name and the emoji. */
  picture?: ReactNode;
  quorId?: string;
  /** A third line of text, below the name and the handle. */
  detail?: ReactNode;
  /** A button beside the person's name and handle. */
  action?: ReactNode;
};

/** The picture, name and handle of a person or group. */
export function PersonHead({ name, did, emoji, group, picture, quorId, detail, action }: Props) {
  return (
    <div className={styles.who}>
      {picture ?? <Avatar name={name} seed={did} emoji={emoji} group={group} size={48} />}
      <div className={styles.names}>
        <strong>{name}</strong>
        {quorId && <span className={styles.handle}>@{quorId}</span>}
        {detail}
      </div>
      {action}
    </div>
  );
}
