import type { ReactNode } from 'react';
import { Avatar } from '../../ui';
import styles from './PersonHead.module.css';

type Props = {
  name: string;
  did: string;
  emoji?: string;
  group?: boolean;
  /** In place of the picture that name and emoji give. */
  picture?: ReactNode;
  quorId?: string;
  /** A third line. */
  detail?: ReactNode;
  /** At the end of the row. */
  action?: ReactNode;
};

/** Somebody as others find them: picture, name and handle. */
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
