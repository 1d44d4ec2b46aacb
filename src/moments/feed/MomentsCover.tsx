/*
 * Draws the head of the feed, in one of two modes chosen by `authorFilter`. Without a filter it
 * shows the user, a way to change the cover, the signature and the unread notices. With a filter
 * it shows that person, the album counts and a way back to all posts. Profile, identity and
 * notices are read from the app state. Only the signature is written from here, through
 * `momentsStore`; other actions go to the callbacks of the parent.
 */
import { useState } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { Avatar, Button, isEnter, TextField, useMedia } from '../../ui';
import { DEFAULT_PROFILE_MOTTO, getUnreadCount } from '../momentsState';
import { coverGradient } from './coverThemes';
import styles from './MomentsCover.module.css';
import { PersonAvatar, useNames } from './people';

export type Author = { did: Did; name: string };

type Props = {
  /** If set, only the posts of this person are shown. */
  authorFilter: Author | null;
  /**
   * Displayed only while a filter is set.
   */
  albumStats: { posts: number; photos: number };
  onClearFilter(): void;
  onFilterSelf(me: Author): void;
  onOpenCoverPicker(): void;
  onOpenNotices(): void;
};

/** The top of the feed: the cover picture, and the name of the person whose posts are shown. */
export function MomentsCover({ authorFilter, albumStats, ...on }: Props) {
  const t = useT();
  const { coverTheme, coverMedia } = useApp((state) => state.moments.profile);
  // The gradient of the theme fills in as long as this is not ready, so it also covers loading and
  // failure.
  const cover = useMedia(coverMedia);
  const me = useApp((state) => state.myIdentity);
  // `||` instead of `??`, so that an empty nickname also falls back to the `moments.me` text.
  const self = { did: me?.did ?? '', name: me?.nickname || t('moments.me') };
  // If the user's own posts are filtered, the current identity wins over the name saved in the
  // filter. So a nickname changed in the meantime is shown correctly.
  const shown = sameDid(authorFilter?.did, self.did) ? self : authorFilter;
  return (
    <section className={styles.cover}>
      <div
        className={styles.picture}
        style={{
          background: cover.status === 'ready' ? `center / cover url("${cover.url}")` : coverGradient(coverTheme),
        }}
      >
        {!authorFilter && (
          <button
            type="button"
            className={styles.change}
            aria-label={t('moments.changeCover')}
            onClick={on.onOpenCoverPicker}
          />
        )}
        {shown ? (
          <div className={styles.identity}>
            <span>{shown.name}</span>
            <Avatar name={shown.name} seed={shown.did} size={68} />
          </div>
        ) : (
          <button type="button" className={styles.identity} onClick={() => on.onFilterSelf(self)}>
            <span>{self.name}</span>
            <PersonAvatar {...self} size={68} />
          </button>
        )}
      </div>
      <div className={styles.row}>
        {authorFilter ? (
          <>
            <button type="button" className={styles.link} onClick={on.onClearFilter}>
              {t('moments.allMoments')}
            </button>
            <span>{t('moments.album', albumStats)}</span>
          </>
        ) : (
          <>
            <span>{t('moments.mutualOnly')}</span>
            <Signature />
          </>
        )}
      </div>
      {!authorFilter && <News onOpen={on.onOpenNotices} />}
    </section>
  );
}

function Signature() {
  const t = useT();
  const { momentsStore } = useServices();
  const stored = useApp((state) => state.moments.profile.signature);
  // The default motto is compared as a constant and translated only for display, so it follows the
  // language of the app.
  const signature = stored === DEFAULT_PROFILE_MOTTO ? t('moments.firstSignature') : stored;
  // Null means that the signature is not being edited. An empty string is a valid input, so the
  // check below compares with null; a check for falsiness would close the field once the user has
  // deleted the last character.
  const [typed, setTyped] = useState<string | null>(null);
  if (typed === null)
    return (
      <button type="button" className={styles.signature} onClick={() => setTyped(signature)}>
        {signature || t('moments.editSignature')}
      </button>
    );
  function save() {
    // `typed` is a string whenever this runs, as only the open editor calls it. The `?.` is there
    // because TypeScript does not carry the null check into a function declaration.
    momentsStore.updateProfile({ signature: typed?.trim() });
    setTyped(null);
  }
  return (
    <div className={styles.edit}>
      <TextField
        label={t('moments.signature')}
        hideLabel
        value={typed}
        onChange={setTyped}
        maxLength={60}
        autoFocus
        onKeyDown={(event) => isEnter(event) && save()}
      />
      <Button variant="primary" onClick={save}>
        {t('moments.save')}
      </Button>
    </div>
  );
}

/** A button that shows the number of new likes, comments, mentions and posts. Hidden if there are none. */
function News({ onOpen }: { onOpen(): void }) {
  const t = useT();
  const nameOf = useNames();
  const unread = useApp(getUnreadCount);
  // `find` returns the first unread entry, which is the newest only as long as the notices are
  // ordered from new to old.
  const newest = useApp((state) => state.moments.notices.find(({ read }) => !read));
  // The button shows the picture of the person who acted, so it needs an unread notice to take
  // that from.
  if (!newest) return null;
  const { actorDid, actorName, actorAvatar } = newest;
  return (
    <button type="button" className={styles.news} onClick={onOpen}>
      <PersonAvatar did={actorDid} name={nameOf(actorDid, actorName)} photo={actorAvatar} size={26} />
      {t('moments.newInteractions', { n: unread })}
    </button>
  );
}
