/*
 * Shows the feed's notices in a sheet, with a button that clears them, or a placeholder if there
 * are none. The list comes straight from the app state, so it follows changes while the sheet is
 * open. Each row turns the notice's kind into a translated sentence and resolves the person's name
 * and photo through the helpers that the feed shares.
 */
import { Bell } from 'lucide-react';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, Button, EmptyState, ListRow, LongList } from '../../ui';
import type { MomentNotice } from '../momentsState';
import { PostTime } from './MomentCard';
import { PersonAvatar, useNames } from './people';

/**
 * `as const` keeps the values as literal keys. A notice of kind `mention`, for example, is shown
 * with the text of `moments.mentionedYou`.
 */
const FEED_NOTICE_TRANSLATION_KEYS = {
  like: 'moments.liked',
  mention: 'moments.mentionedYou',
  post: 'moments.shared',
  comment: 'moments.commented',
} as const;

/** Lists what friends have done in the feed: likes, comments, mentions and new posts. */
export function MomentsNoticeList({ onClose }: { onClose(): void }) {
  const t = useT();
  const { momentsStore } = useServices();
  const notices = useApp((state) => state.moments.notices);
  return (
    <BottomSheet
      title={t('moments.interactions')}
      actions={
        notices.length > 0 && (
          <Button small onClick={momentsStore.clearNotices}>
            {t('moments.clear')}
          </Button>
        )
      }
      flush
      onClose={onClose}
    >
      <LongList items={notices}>
        {(notice) => (
          <li key={notice.id}>
            <NoticeRow notice={notice} />
          </li>
        )}
      </LongList>
      {!notices.length && <EmptyState icon={<Bell size={28} />} title={t('moments.noInteractions')} />}
    </BottomSheet>
  );
}

function NoticeRow({ notice }: { notice: MomentNotice }) {
  const t = useT();
  const nameOf = useNames();
  const { kind, actorDid, actorName, actorAvatar, previewText, createdAt } = notice;
  // The name sent with the notice is only a fallback: `useNames` prefers the user's own label or
  // the contact's name.
  const name = nameOf(actorDid, actorName);
  return (
    <ListRow
      avatar={<PersonAvatar did={actorDid} name={name} photo={actorAvatar} size={40} />}
      title={name}
      second={t(FEED_NOTICE_TRANSLATION_KEYS[kind], { text: previewText })}
      right={<PostTime at={createdAt} />}
    />
  );
}
