import { Link } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { shorten } from '../../foundation/characters';
import { useT } from '../../foundation/LocaleProvider';
import { Highlight } from '../../ui';
import { firstHttpLink, linkDisplayParts, readableLink } from './splitLinks';
import { isOnlyEmoji, type RichToken, splitRichText } from './splitRichText';
import styles from './TextBubble.module.css';
import { useThreadScene } from './threadScene';

/** Links in messages open in a new tab, and the linked site does not learn from which page the user comes. */
const NEW_TAB_LINK_PROPS = {
  target: '_blank',
  rel: 'noopener noreferrer',
  referrerPolicy: 'no-referrer',
  tabIndex: -1,
} as const;

/**
 * A message text that is longer than this is cut off until the user asks for the rest. A huge one could slow down the whole conversation.
 */
const MAX_MESSAGE_LENGTH_SHOWN_WITHOUT_EXPANDING = 4_000;

/** The text of a message, with its links, mentions and code, and a preview card for the first link. */
export function TextBubble({ text: whole, query }: { text: string; query: string }) {
  const t = useT();
  const { mentions } = useThreadScene();
  const [showsAll, setShowsAll] = useState(false);
  const isCut = whole.length > MAX_MESSAGE_LENGTH_SHOWN_WITHOUT_EXPANDING && !showsAll;
  // Many people press Enter on their phone before they press the send button, so remove line breaks at the end of the text.
  const text = (isCut ? shorten(whole, MAX_MESSAGE_LENGTH_SHOWN_WITHOUT_EXPANDING) : whole).trimEnd();
  const link = firstHttpLink(text);

  /**
   * Shows the whole text instead of only its beginning. This moves the beginning up, because the message list is laid out from the bottom.
   * So scroll back to the place where the text was cut off.
   */
  function showAll({ currentTarget }: MouseEvent) {
    const row = currentTarget.closest('[data-msg-id]')!;
    const before = row.clientHeight;
    flushSync(() => setShowsAll(true));
    row.closest('[role=log]')!.scrollTop -= row.clientHeight - before;
  }

  return (
    <>
      {/* If a message consists only of a link, show just the preview card of the link. */}
      {text.trim() !== link && (
        <span className={isOnlyEmoji(text) ? styles.emoji : styles.text} dir="auto">
          {splitRichText(text, mentions).map((token, index) => (
            <Token key={index} token={token} query={query} />
          ))}
        </span>
      )}
      {isCut && (
        <button type="button" className={styles.more} tabIndex={-1} onClick={showAll}>
          {t('chats.viewAll')}
        </button>
      )}
      {link && <LinkCard link={link} />}
    </>
  );
}

function Token({ token, query }: { token: RichToken; query: string }) {
  const shown = token.type === 'link' ? readableLink(token.value) : token.value;
  const marked = query ? <Highlight text={shown} query={query} /> : shown;
  switch (token.type) {
    case 'text':
      return marked;
    case 'link':
      return (
        <a href={token.value} {...NEW_TAB_LINK_PROPS} className={styles.link}>
          {marked}
        </a>
      );
    case 'mention':
      return (
        <span className={styles.mention} data-whom={token.whom}>
          {marked}
        </span>
      );
    case 'code':
      return <code className={styles.code}>{marked}</code>;
    case 'codeBlock':
      return <code className={styles.codeBlock}>{marked}</code>;
  }
}

function LinkCard({ link }: { link: string }) {
  const t = useT();
  const { host, path } = linkDisplayParts(link);
  return (
    <a href={link} {...NEW_TAB_LINK_PROPS} className={styles.card}>
      <span className={styles.host}>{host}</span>
      <span className={styles.path}>{path || '/'}</span>
      <span className={styles.open}>
        <Link size={14} aria-hidden="true" />
        {t('bubble.openLink')}
      </span>
    </a>
  );
}
