/*
 * Renders one line with the writer and time of an announcement. The writer's name is selected from
 * the app's state, so it follows later changes there. If `updatedAt` is missing or 0, the time is
 * left empty.
 */
import { useApp } from '../../foundation/app';
import { senderDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { GroupNotice } from '../../foundation/records';
import { selectNamed } from '../../messaging/selectNamed';
import { dateTimeLabel } from '../../messaging/wording/timeLabels';
import styles from './NoticeByline.module.css';

/** Says who wrote a group's announcement, and when. */
export function NoticeByline({ notice: { updatedBy, updatedAt } }: { notice: GroupNotice }) {
  const t = useT();
  const by = useApp((state) => senderDisplayName(updatedBy, selectNamed(state), state.myIdentity));
  return (
    <p className={styles.byline}>
      {t('group.noticePublishedBy', { by, time: updatedAt ? dateTimeLabel(updatedAt) : '' })}
    </p>
  );
}
