import { Check, Copy, Download, FileText, Film, Image, Images, Link } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { StorageQuota } from '../../device/storageQuota';
import { useApp, useServices, useStore } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { findContact } from '../../messaging/contactList';
import { messagesOf } from '../../messaging/conversations';
import { shownAt } from '../../messaging/messageOrder';
import { chatListTimeLabel } from '../../messaging/wording/timeLabels';
import {
  BottomSheet,
  EmptyState,
  IconButton,
  ListRow,
  PillTabs,
  SearchField,
  Spinner,
  useCloseLayer,
  useCopy,
  useMedia,
  useSlices,
} from '../../ui';
import styles from './GallerySheet.module.css';
import { galleryItems, type SharedLink, type SharedMedia } from './galleryItems';
import { useSaveMedia } from './useSaveMedia';

/**
 * How many items the gallery renders at first, and how many more when the user scrolls to the end. Pictures are only loaded when they are
 * rendered.
 */
const GALLERY_ITEMS_RENDERED_PER_STEP = 30;
const SHOW_CHECKMARK_AFTER_COPYING_LINK_FOR_MS = 2_000;

type Tab = 'media' | 'files' | 'links';

/** The gallery of a conversation: its pictures and videos, its files, and its links. */
export function GallerySheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  const contact = useApp((state) => findContact(state.contacts, did));
  return (
    <BottomSheet
      title={t('media.galleryTitle')}
      second={contact && contactDisplayName(contact)}
      tall
      flush
      onClose={onClose}
    >
      <Gallery did={did} />
    </BottomSheet>
  );
}

function Gallery({ did }: { did: Did }) {
  const t = useT();
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const { media, files, links } = useMemo(() => galleryItems(messages), [messages]);
  const [tab, setTab] = useState<Tab>('media');
  const [query, setQuery] = useState('');
  const wanted = query.trim().toLowerCase();
  const has = (...texts: string[]) => texts.some((text) => text.toLowerCase().includes(wanted));

  const lists = {
    media: () => (
      <Pages
        key="media"
        className={styles.grid}
        items={media}
        empty={<EmptyState icon={<Images size={28} />} title={t('media.noMedia')} />}
        draw={(item) => <Tile key={item.message.id} did={did} {...item} />}
      />
    ),
    files: () => (
      <Pages
        key="files"
        items={files.filter((item) => has(item.media.name || 'file'))}
        empty={<EmptyState icon={<FileText size={28} />} title={t('media.noFiles')} />}
        draw={(item) => <FileRow key={item.message.id} did={did} {...item} />}
      />
    ),
    links: () => (
      <Pages
        key="links"
        items={links.filter(({ url, domain, context }) => has(url, domain, context))}
        empty={<EmptyState icon={<Link size={28} />} title={t('media.noLinks')} />}
        draw={(item, index) => <LinkRow key={`${item.message.id} ${index}`} {...item} />}
      />
    ),
  };

  return (
    <>
      <div className={styles.head}>
        <PillTabs
          label={t('media.galleryTitle')}
          tabs={[
            { id: 'media', label: t('media.tabPhotos'), icon: <Image size={16} />, count: media.length },
            { id: 'files', label: t('media.tabFiles'), icon: <FileText size={16} />, count: files.length },
            { id: 'links', label: t('media.tabLinks'), icon: <Link size={16} />, count: links.length },
          ]}
          active={tab}
          onSelect={(id) => {
            Haptics.light();
            setTab(id);
          }}
        />
        {tab !== 'media' && (
          <SearchField className={styles.search} label={t('common.search')} value={query} onChange={setQuery} />
        )}
      </div>
      {lists[tab]()}
    </>
  );
}

type PagesProps<T> = {
  items: readonly T[];
  empty: ReactNode;
  className?: string;
  draw(item: T, index: number): ReactNode;
};

/** A list that renders more items as its end scrolls into view. */
function Pages<T>({ items, empty, className, draw }: PagesProps<T>) {
  const { drawn, hasMore, end } = useSlices<HTMLSpanElement>(items.length, {
    first: GALLERY_ITEMS_RENDERED_PER_STEP,
    more: GALLERY_ITEMS_RENDERED_PER_STEP,
    ahead: 0,
  });
  if (!items.length) return empty;
  return (
    <div className={className}>
      {items.slice(0, drawn).map(draw)}
      {hasMore && <span ref={end} className={styles.end} />}
    </div>
  );
}

const whenOf = (message: ChatMessage) => chatListTimeLabel(shownAt(message));

function Tile({ did, media, message }: SharedMedia & { did: Did }) {
  const t = useT();
  const store = useStore();
  const view = useMedia(media);
  const { isSaving, problem, save } = useSaveMedia(media);
  const { toast } = useServices();
  const isFile = view.status === 'file';
  useEffect(() => {
    if (problem) toast(problem);
  }, [problem, toast]);

  function open() {
    Haptics.light();
    openSheet(store, 'picture', { did, message, media });
  }

  return (
    <button
      type="button"
      className={styles.tile}
      aria-label={`${media.name || t('media.image')}, ${whenOf(message)}`}
      aria-busy={isSaving}
      onClick={isFile ? save : open}
    >
      {view.status === 'ready' ? (
        <img src={view.url} alt="" decoding="async" draggable={false} />
      ) : view.status === 'waiting' || isSaving ? (
        <Spinner />
      ) : isFile ? (
        <Film size={28} />
      ) : (
        <Image size={28} />
      )}
    </button>
  );
}

function FileRow({ did, media, message }: SharedMedia & { did: Did }) {
  const t = useT();
  const store = useStore();
  const { threads, messageActions } = useServices();
  const close = useCloseLayer();
  const { isSaving, problem, save } = useSaveMedia(media);

  function show() {
    close();
    const { inThread, activeContactDid } = store.get();
    if (inThread && sameDid(activeContactDid, did)) void messageActions.jumpToMessage(message.id);
    else threads.openThread(did, { focusMsgId: message.id });
  }

  return (
    <ListRow
      avatar={<FileText size={24} className={styles.icon} />}
      title={media.name || t('media.file')}
      second={problem ?? `${StorageQuota.formatBytes(media.size)} · ${whenOf(message)}`}
      onPress={show}
      actions={
        <IconButton label={`${t('common.download')}: ${media.name}`} disabled={isSaving} onClick={save}>
          {isSaving ? <Spinner size={20} /> : <Download size={20} />}
        </IconButton>
      }
    />
  );
}

function LinkRow({ url, domain, message }: SharedLink) {
  const t = useT();
  const [isCopied, copy] = useCopy(SHOW_CHECKMARK_AFTER_COPYING_LINK_FOR_MS);
  return (
    <div className={styles.link}>
      <a href={url} target="_blank" rel="noopener noreferrer" referrerPolicy="no-referrer">
        <span className={styles.url}>{url}</span>
        <span className={styles.second}>
          {domain} · {whenOf(message)}
        </span>
      </a>
      <IconButton label={`${t(isCopied ? 'common.copied' : 'common.copy')}: ${url}`} onClick={() => copy(url)}>
        {isCopied ? <Check size={20} /> : <Copy size={20} />}
      </IconButton>
    </div>
  );
}
