import { Bell, Camera, ChevronLeft, Images, RefreshCw } from 'lucide-react';
import { type UIEvent, useEffect, useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import { isBlocked } from '../../messaging/contacts/blocklist';
import type { MomentComment, MomentPost } from '../../protocol/moments';
import {
  Button,
  CountBadge,
  EmptyState,
  FullScreenLayer,
  IconButton,
  useCloseLayer,
  useEscape,
  useSlices,
} from '../../ui';
import { MomentComposer } from '../composer/MomentComposer';
import { useMomentDraft } from '../composer/useMomentDraft';
import { findPost, isPost, type PostRef } from '../feedChanges';
import { getUnreadCount } from '../momentsState';
import { type CardActions, MomentCard } from './MomentCard';
import { MomentCommentBar } from './MomentCommentBar';
import { MomentGallery } from './MomentGallery';
import { type Author, MomentsCover } from './MomentsCover';
import { MomentsCoverPicker } from './MomentsCoverPicker';
import { MomentsNoticeList } from './MomentsNoticeList';
import styles from './MomentsShell.module.css';
import { useMomentsSync } from './useMomentsSync';

/** When the page is scrolled by more than this, the header has left the cover picture and gets its own background. */
const COVER_PICTURE_HIDDEN_AT_SCROLL_PX = 130;
/**
 * How many posts are drawn at first, and how many are added when the user comes within `ahead` pixels of the last one. The numbers are
 * small, because each post can load nine photos.
 */
const POSTS_RENDERED_WHILE_SCROLLING = { first: 5, more: 4, ahead: 500 };

/** The feed, which covers the app until it is closed. */
export function MomentsShell({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <FullScreenLayer label={t('moments.title')} onClose={onClose}>
      <Feed />
    </FullScreenLayer>
  );
}

type Opened = 'composer' | 'cover' | 'notices' | null;
type Gallery = { post: MomentPost; index: number };
type Target = { post: MomentPost; answered?: MomentComment };

function Feed() {
  const t = useT();
  const close = useCloseLayer();
  const { momentsStore, momentsActions } = useServices();
  const [author, setAuthor] = useState<Author | null>(null);
  const [isScrolled, setScrolled] = useState(false);
  const [opened, setOpened] = useState<Opened>(null);
  const [gallery, setGallery] = useState<Gallery | null>(null);
  const [menu, setMenu] = useState<PostRef | null>(null);
  // The gallery closes if its post is deleted meanwhile.
  const isGalleryThere = useApp(
    ({ moments }) => gallery !== null && findPost(moments.posts, gallery.post) !== undefined,
  );
  if (gallery && !isGalleryThere) setGallery(null);
  const { target, setTarget, comment } = useComment();
  const form = useMomentDraft();
  const posts = usePosts(author);
  const { isSyncing, sync } = useMomentsSync();
  useEscape(() => setAuthor(null), author !== null);

  const actions = useMemo<CardActions>(
    () => ({
      toggleActions: (post) => setMenu((open) => (open && isPost(post)(open) ? null : post)),
      filterAuthor(did, name) {
        setTarget(null);
        setAuthor({ did, name });
      },
      toggleLike(post) {
        Haptics.light();
        setMenu(null);
        momentsActions.toggleLike(post);
      },
      openComment(post, answered) {
        setMenu(null);
        setTarget({ post, answered });
      },
      deletePost(post) {
        Haptics.medium();
        momentsActions.deletePost(post);
      },
      deleteComment(post, one) {
        Haptics.light();
        momentsActions.deleteComment(post, one);
      },
      openImage: (post, index) => setGallery({ post, index }),
    }),
    [momentsActions, setTarget],
  );

  function openNotices() {
    momentsStore.markAllNoticesRead();
    setOpened('notices');
  }
  function openComposer() {
    Haptics.light();
    setOpened('composer');
  }

  return (
    <div className={styles.feed}>
      <Bar
        author={author}
        isSolid={isScrolled || author !== null}
        isSyncing={isSyncing}
        onBack={author ? () => setAuthor(null) : close}
        onSync={() => {
          Haptics.light();
          sync();
        }}
        onOpenNotices={openNotices}
        onPost={openComposer}
      />
      {/* The React key makes the list start at its top when the posts of another author are shown. */}
      <div
        key={author?.did}
        className={styles.page}
        onScroll={({ currentTarget }: UIEvent) =>
          setScrolled(currentTarget.scrollTop > COVER_PICTURE_HIDDEN_AT_SCROLL_PX)
        }
      >
        <MomentsCover
          authorFilter={author}
          albumStats={{
            posts: posts.length,
            photos: posts.reduce((sum, { images }) => sum + images.length, 0),
          }}
          onClearFilter={() => setAuthor(null)}
          onFilterSelf={setAuthor}
          onOpenCoverPicker={() => setOpened('cover')}
          onOpenNotices={openNotices}
        />
        {posts.length > 0 ? (
          <Posts posts={posts} menu={menu} actions={actions} />
        ) : (
          <EmptyState icon={<Images size={30} />} title={t('moments.empty')}>
            <Button variant="primary" onClick={openComposer}>
              {t('moments.postFirst')}
            </Button>
          </EmptyState>
        )}
      </div>
      {target && (
        // The React key creates a new text field, which takes the focus, when the user answers another comment.
        <MomentCommentBar
          key={target.answered?.id ?? target.post.id}
          answered={target.answered}
          {...comment}
          onClose={() => setTarget(null)}
        />
      )}
      {opened === 'composer' && <MomentComposer form={form} onClose={() => setOpened(null)} />}
      {opened === 'cover' && <MomentsCoverPicker onClose={() => setOpened(null)} />}
      {opened === 'notices' && <MomentsNoticeList onClose={() => setOpened(null)} />}
      {gallery && (
        <MomentGallery images={gallery.post.images} initialIndex={gallery.index} onClose={() => setGallery(null)} />
      )}
    </div>
  );
}

/** The posts of all authors, or only those of `author`, without blocked people. */
function usePosts(author: Author | null): readonly MomentPost[] {
  const posts = useApp((state) => state.moments.posts);
  const blocked = useApp((state) => state.blockedPeers);
  return useMemo(
    () =>
      posts.filter(({ authorDid }) => (!author || sameDid(authorDid, author.did)) && !isBlocked(blocked, authorDid)),
    [posts, blocked, author],
  );
}

/** The comment that the user is writing, and the post that it is for. */
function useComment() {
  const { momentsActions } = useServices();
  const [target, setTarget] = useState<Target | null>(null);
  /** The typed comment, stored together with its post, so that it never appears under another post. */
  const [typed, setTyped] = useState<{ post: PostRef; text: string } | null>(null);
  const posts = useApp((state) => state.moments.posts);
  // If the post is deleted while the user writes a comment, the text field closes.
  const post = target && findPost(posts, target.post);
  const text = post && typed && isPost(post)(typed.post) ? typed.text : '';
  const answeredId = target?.post.id;
  useEffect(() => {
    if (!answeredId) return;
    const card = document.querySelector(`[data-post="${CSS.escape(answeredId)}"]`);
    // The comment field covers part of the feed, so the post is scrolled into view.
    card?.scrollIntoView({ block: 'nearest' });
    return () => {
      // When the text field is closed, the focus returns to the post, unless the user has moved it elsewhere.
      if (!document.activeElement?.closest('button, input'))
        card?.querySelector<HTMLElement>('footer [aria-expanded]')?.focus({ preventScroll: true });
    };
  }, [answeredId]);

  const comment = {
    text,
    onChangeText: (text: string) => post && setTyped({ post, text }),
    onSend() {
      if (!post || !text.trim()) return;
      Haptics.light();
      if (!momentsActions.comment(post, text, target?.answered)) return;
      setTyped(null);
      setTarget(null);
    },
  };
  return { target: post ? target : null, setTarget, comment };
}

function Posts({ posts, menu, actions }: { posts: readonly MomentPost[]; menu: PostRef | null; actions: CardActions }) {
  const { drawn, hasMore, end } = useSlices<HTMLDivElement>(posts.length, POSTS_RENDERED_WHILE_SCROLLING);
  return (
    <>
      {posts.slice(0, drawn).map((post) => (
        <MomentCard
          key={`${post.authorDid} ${post.id}`}
          post={post}
          areActionsOpen={menu !== null && isPost(post)(menu)}
          actions={actions}
        />
      ))}
      {hasMore && <div ref={end} className={styles.end} aria-hidden="true" />}
    </>
  );
}

type BarProps = {
  author: Author | null;
  /** True when the header is no longer above the cover picture and needs its own background. */
  isSolid: boolean;
  isSyncing: boolean;
  onBack(): void;
  onSync(): void;
  onOpenNotices(): void;
  onPost(): void;
};

function Bar({ author, isSolid, isSyncing, ...on }: BarProps) {
  const t = useT();
  const unread = useApp(getUnreadCount);
  const isMine = useApp((state) => sameDid(author?.did, state.myIdentity?.did));
  return (
    <header className={styles.bar} data-solid={isSolid || undefined}>
      <IconButton label={t('ui.back')} onClick={on.onBack}>
        <ChevronLeft size={26} />
      </IconButton>
      <h1 className={isSolid ? styles.title : 'visually-hidden'}>
        {author ? (isMine ? t('moments.myAlbum') : author.name) : t('moments.title')}
      </h1>
      <span className={styles.buttons}>
        <IconButton label={t('moments.sync')} onClick={on.onSync}>
          <RefreshCw size={22} className={isSyncing ? styles.turning : undefined} />
        </IconButton>
        <IconButton label={t('moments.notifications')} className={styles.bell} onClick={on.onOpenNotices}>
          <Bell size={22} />
          <CountBadge count={unread} className={styles.count} />
        </IconButton>
        <IconButton label={t('moments.post')} onClick={on.onPost}>
          <Camera size={22} />
        </IconButton>
      </span>
    </header>
  );
}
