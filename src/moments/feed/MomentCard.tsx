/*
 * Renders one post of the feed, from its author and text down to its likes and comments. Nothing
 * here changes a post: presses that concern it go out through the callbacks of `CardActions`, and
 * the result comes back as new props. Whether the menu for liking and commenting is open is also
 * decided outside, by `areActionsOpen`, while unfolded texts and pending deletion questions are
 * local state of the parts below. The DID in `myIdentity` decides what is offered: deletion for
 * the user's own posts and comments, an answer for the comments of others.
 */
import { Ellipsis, Heart, Lock, MapPin, MessageCircle, UsersRound } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { useApp } from '../../foundation/app';
import { contactByDid } from '../../foundation/contactByDid';
import { sameDid } from '../../foundation/did';
import { formatRelativeTime } from '../../foundation/formatRelativeTime';
import { useLocale, useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import type { MomentComment, MomentPost, MomentVisibility } from '../../protocol/moments';
import { useEscape } from '../../ui';
import { useNow } from '../../ui/useNow';
import styles from './MomentCard.module.css';
import { MomentPhotoGrid } from './MomentPhotoGrid';
import { PersonAvatar, useNames } from './people';

/**
 * Both limits are still allowed: a text of 140 characters in 5 lines is shown whole, while 141
 * characters or a sixth line fold it.
 */
const COLLAPSE_POST_TEXT_BEYOND = { characters: 140, lines: 5 };

/**
 * `MomentCard` is wrapped in `memo`, which compares props by identity. The owner has to pass the
 * same object on each render, otherwise all cards render again and an open menu registers its
 * listener anew.
 */
export type CardActions = {
  /**
   * Used for opening as well as closing, so the owner must flip the state. Code that closes the
   * menu may call it only while the menu is open.
   */
  toggleActions(post: MomentPost): void;
  filterAuthor(did: Did, name: string): void;
  toggleLike(post: MomentPost): void;
  /**
   * `answered` is set if the user pressed somebody else's comment, and left out if the comment is
   * for the post itself.
   */
  openComment(post: MomentPost, answered?: MomentComment): void;
  deletePost(post: MomentPost): void;
  deleteComment(post: MomentPost, comment: MomentComment): void;
  /**
   * `index` counts from 0 within `post.images`.
   */
  openImage(post: MomentPost, index: number): void;
};

type Props = { post: MomentPost; areActionsOpen: boolean; actions: CardActions };

/** One post of the feed with its likes and comments. */
export const MomentCard = memo(function MomentCard({ post, areActionsOpen, actions }: Props) {
  const nameOf = useNames();
  const { authorDid, authorName, authorAvatar, text, images, likes, comments } = post;
  // The same resolved name goes to the label, the avatar and the author filter, so that the
  // filtered feed carries the name the user pressed.
  const name = nameOf(authorDid, authorName);
  const showAuthor = () => actions.filterAuthor(authorDid, name);
  return (
    <article className={styles.card} aria-label={name} data-post={post.id}>
      {/* The author's photo is hidden from screen readers, because a click on the author's name does the same. */}
      <button type="button" className={styles.avatar} tabIndex={-1} aria-hidden="true" onClick={showAuthor}>
        <PersonAvatar did={authorDid} name={name} photo={authorAvatar} size={42} />
      </button>
      <div className={styles.body}>
        <button type="button" className={styles.author} onClick={showAuthor}>
          {name}
        </button>
        {text && <Text text={text} />}
        <MomentPhotoGrid images={images} onOpenImage={(index) => actions.openImage(post, index)} />
        <Tags post={post} />
        <Footer post={post} areActionsOpen={areActionsOpen} actions={actions} />
        {(likes.length > 0 || comments.length > 0) && <LikesAndComments post={post} actions={actions} />}
      </div>
    </article>
  );
});

function Text({ text }: { text: string }) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  // Either limit is enough. Six lines of one letter each have only 11 characters with their line
  // breaks, but are folded because of the line count. Only line breaks in the text count here, not
  // lines that are wrapped on a narrow screen.
  const isLong =
    text.length > COLLAPSE_POST_TEXT_BEYOND.characters || text.split('\n').length > COLLAPSE_POST_TEXT_BEYOND.lines;
  return (
    <>
      <p className={styles.text} dir="auto" data-cut={(isLong && !isOpen) || undefined}>
        {text}
      </p>
      {isLong && (
        <button type="button" className={styles.more} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t(isOpen ? 'moments.collapse' : 'moments.fullText')}
        </button>
      )}
    </>
  );
}

/**
 * `all` has no entry on purpose of the lookup in `Tags`: it gives undefined there, and a post for
 * everybody gets no audience tag.
 */
const AUDIENCE_TEXT_KEYS: Partial<Record<MomentVisibility, TextKey>> = {
  private: 'moments.isPrivate',
  include: 'moments.isSelected',
  exclude: 'moments.isExcluded',
};

/** The location, mentioned friends and visibility of a post. Only its author sees the visibility. */
function Tags({ post: { authorDid, location, visibility, reminderDids = [] } }: { post: MomentPost }) {
  const t = useT();
  const nameOf = useNames();
  const me = useApp((state) => state.myIdentity?.did);
  const contacts = useApp((state) => state.contacts);
  // For a post of somebody else this stays undefined whatever its visibility is, which hides both
  // the icon and the text.
  const audience = sameDid(authorDid, me) ? AUDIENCE_TEXT_KEYS[visibility] : undefined;
  // Without this, a post that has no tags would still get an empty paragraph.
  if (!location && !reminderDids.length && !audience) return null;
  const mentioned = reminderDids.map((did) =>
    sameDid(did, me) || contactByDid(contacts, did) ? nameOf(did) : did.slice(-6),
  );
  return (
    <p className={styles.tags}>
      {location && (
        <span>
          <MapPin size={14} aria-hidden="true" />
          {location}
        </span>
      )}
      {mentioned.length > 0 && (
        <span className={styles.mentioned}>
          {t('moments.mentioned')} {mentioned.map((name) => `@${name}`).join(' ')}
        </span>
      )}
      {audience && (
        <span>
          {visibility === 'private' ? (
            <Lock size={14} aria-hidden="true" />
          ) : (
            <UsersRound size={14} aria-hidden="true" />
          )}
          {t(audience)}
        </span>
      )}
    </p>
  );
}

/**
 * `at` is in milliseconds, as `Date` expects. It must be a valid time, because `toISOString`
 * throws a RangeError for NaN.
 */
export function PostTime({ at }: { at: number }) {
  const { locale } = useLocale();
  return <time dateTime={new Date(at).toISOString()}>{formatRelativeTime(at, locale, useNow('minute'))}</time>;
}

/**
 * Shared by posts and comments. It is mounted only while the question is open, so its Escape
 * handler exists only then. Confirming does not reset `isAsking` of the parent: the question goes
 * away together with the deleted item, or when it is cancelled.
 */
function ConfirmDeletion({ onConfirm, onCancel }: { onConfirm(): void; onCancel(): void }) {
  const t = useT();
  useEscape(onCancel);
  return (
    <>
      <button type="button" className={styles.danger} onClick={onConfirm}>
        {t('moments.confirmDelete')}
      </button>
      {/* biome-ignore lint/a11y/noAutofocus: the button that was pressed may be gone, and an Enter held too long must delete nothing */}
      <button type="button" className={styles.quiet} autoFocus onClick={onCancel}>
        {t('moments.cancel')}
      </button>
    </>
  );
}

function Footer({ post, areActionsOpen, actions }: Props) {
  const t = useT();
  const isOwn = useApp((state) => sameDid(post.authorDid, state.myIdentity?.did));
  // The question replaces the delete button, so the pressed button leaves the page. That is why
  // the focus has to be moved to the cancel button.
  const [isAsking, setAsking] = useState(false);
  return (
    <footer className={styles.footer}>
      <PostTime at={post.createdAt} />
      {isOwn && !isAsking && (
        <button type="button" className={styles.quiet} onClick={() => setAsking(true)}>
          {t('moments.delete')}
        </button>
      )}
      {isOwn && isAsking && (
        <ConfirmDeletion onConfirm={() => actions.deletePost(post)} onCancel={() => setAsking(false)} />
      )}
      <Interactions post={post} areActionsOpen={areActionsOpen} actions={actions} />
    </footer>
  );
}

function Interactions({ post, areActionsOpen, actions }: Props) {
  const t = useT();
  // Derived from the list of likes instead of being stored, so the heart and the names below the
  // post cannot disagree.
  const isLiked = useApp((state) => post.likes.some(({ did }) => sameDid(did, state.myIdentity?.did)));
  // Encloses the button with the dots as well as the menu. The check for presses outside relies on
  // that.
  const place = useRef<HTMLDivElement>(null);
  // Limited to the open menu, because the callback toggles: on a closed card, Escape would open
  // the menu.
  useEscape(() => actions.toggleActions(post), areActionsOpen);
  useEffect(() => {
    // A closed card must not listen. Since the callback toggles, a press anywhere would otherwise
    // open the menus of the cards that are closed.
    if (!areActionsOpen) return;
    const onPointerDown = ({ target }: PointerEvent) => {
      // Presses on the dots count as inside. Otherwise the pointerdown would close the menu, and
      // the click that follows would open it again.
      if (!place.current?.contains(target as Node)) actions.toggleActions(post);
    };
    // In the capture phase, the window hears of the press before the elements below it, so a
    // handler that stops the event cannot keep the menu open. The removal needs the same `true`,
    // or the listener would stay registered.
    addEventListener('pointerdown', onPointerDown, true);
    return () => removeEventListener('pointerdown', onPointerDown, true);
  }, [areActionsOpen, actions, post]);
  return (
    <div ref={place} className={styles.interactions}>
      <button
        type="button"
        className={styles.dots}
        aria-label={t('moments.actions')}
        aria-expanded={areActionsOpen}
        onClick={() => actions.toggleActions(post)}
      >
        <Ellipsis size={20} />
      </button>
      {areActionsOpen && (
        <div className={styles.menu}>
          <button type="button" onClick={() => actions.toggleLike(post)}>
            <Heart size={16} className={isLiked ? styles.liked : undefined} aria-hidden="true" />
            {t(isLiked ? 'moments.unlike' : 'moments.like')}
          </button>
          <button type="button" onClick={() => actions.openComment(post)}>
            <MessageCircle size={16} aria-hidden="true" />
            {t('moments.comment')}
          </button>
        </div>
      )}
    </div>
  );
}

/**
 * Rendered if there are likes or comments. One of the two lists may still be empty, so each is
 * checked again to avoid an empty paragraph or list.
 */
function LikesAndComments({ post, actions }: Pick<Props, 'post' | 'actions'>) {
  const nameOf = useNames();
  return (
    <div className={styles.words}>
      {post.likes.length > 0 && (
        <p className={styles.likes}>
          <Heart size={14} aria-hidden="true" />
          {post.likes.map(({ did, name }) => nameOf(did, name)).join('，')}
        </p>
      )}
      {post.comments.length > 0 && (
        <ul>
          {post.comments.map((comment) => (
            <li key={`${comment.authorDid} ${comment.id}`}>
              <Comment post={post} comment={comment} actions={actions} />
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}

/**
 * The whole comment is one button with two meanings: pressing an own comment asks whether to
 * delete it, pressing another one starts an answer. A second press on an own comment withdraws the
 * question.
 */
function Comment({ post, comment, actions }: Pick<Props, 'post' | 'actions'> & { comment: MomentComment }) {
  const t = useT();
  const nameOf = useNames();
  const isOwn = useApp((state) => sameDid(comment.authorDid, state.myIdentity?.did));
  const [isAsking, setAsking] = useState(false);
  const { authorDid, authorName, replyToDid, replyToName, text } = comment;
  const row = (
    <button
      type="button"
      className={styles.comment}
      title={t(isOwn ? 'moments.tapDeletes' : 'moments.tapAnswers')}
      onClick={() => (isOwn ? setAsking(!isAsking) : actions.openComment(post, comment))}
    >
      <span className={styles.name}>{nameOf(authorDid, authorName)}</span>
      {replyToDid && (
        <>
          {` ${t('moments.repliedTo')} `}
          <span className={styles.name}>{nameOf(replyToDid, replyToName)}</span>
        </>
      )}
      {t('moments.colon')}
      <span dir="auto">{text}</span>
    </button>
  );
  // Wrapping the row in a fragment changes the root element, so React creates the row's button
  // anew when the question opens or closes. The pressed button loses the focus, and
  // `ConfirmDeletion` takes it.
  if (!isAsking) return row;
  return (
    <>
      {row}
      <div className={styles.confirm}>
        <ConfirmDeletion onConfirm={() => actions.deleteComment(post, comment)} onCancel={() => setAsking(false)} />
      </div>
    </>
  );
}
