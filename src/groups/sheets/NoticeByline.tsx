import { useApp } from '../../foundation/app';
import { senderDisplayName } from '../../foundation/displayNames';
import { useLocale } from '../../foundation/LocaleProvider';
import type { GroupNotice } from '../../foundation/records';
import { selectNamed } from '../../messaging/selectNamed';
import styles from './NoticeByline.module.css';

/** Who posted a notice, as the user knows them, and when. */
export function NoticeByline({ notice: { updatedBy, updatedAt } }: { notice: GroupNotice }) {
  const { t, locale } = useLocale();
  const by = useApp((state) => senderDisplayName(updatedBy, selectNamed(state), state.myIdentity));
  const time = new Date(updatedAt).toLocaleString(locale === 'zh' ? 'zh-CN' : 'en-US', {
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
  });
  return <p className={styles.byline}>{t('group.noticePublishedBy', { by, time: updatedAt ? time : '' })}</p>;
}
