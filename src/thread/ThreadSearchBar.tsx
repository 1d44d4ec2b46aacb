import { ChevronDown, ChevronUp } from 'lucide-react';
import { useDeferredValue, useEffect, useEffectEvent, useMemo, useState } from 'react';
import { useApp, useServices, useStore } from '../foundation/app';
import { useT } from '../foundation/LocaleProvider';
import type { ChatMessage, Did } from '../foundation/records';
import { holdsWords, searchWords } from '../foundation/searchWords';
import { messagesOf } from '../messaging/conversations';
import { messagePreviewText } from '../messaging/wording/messagePreviewText';
import { IconButton, SearchField, useEscape } from '../ui';
import styles from './ThreadSearchBar.module.css';

type Props = { did: Did; query: string; onQuery(query: string | null): void };

/** Searches the open thread, and jumps from one matching message to the next. */
export function ThreadSearchBar({ did, query, onQuery }: Props) {
  const t = useT();
  const store = useStore();
  const { messageActions } = useServices();
  const wanted = useDeferredValue(query).trim().toLowerCase();
  const hits = useHits(did, wanted);
  const [index, setIndex] = useState(0);

  useEscape(() => onQuery(null));

  const showFirst = useEffectEvent(() => {
    setIndex(0);
    if (hits[0]) store.set('focusMsgId', hits[0].id);
  });
  useEffect(() => void (wanted && showFirst()), [wanted]);

  function go(step: number) {
    const next = (index + step + hits.length) % hits.length;
    setIndex(next);
    void messageActions.jumpToMessage(hits[next]!.id);
  }

  return (
    <search className={styles.bar}>
      <SearchField
        className={styles.field}
        label={t('thread.searchPlaceholder')}
        value={query}
        onChange={onQuery}
        autoFocus
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing || !hits.length) return;
          event.preventDefault();
          go(event.shiftKey ? -1 : 1);
        }}
      />
      <output className={styles.count}>
        {wanted && (hits.length ? `${Math.min(index + 1, hits.length)}/${hits.length}` : t('thread.none'))}
      </output>
      <IconButton label={t('thread.searchPrev')} disabled={!hits.length} onClick={() => go(-1)}>
        <ChevronUp size={20} />
      </IconButton>
      <IconButton label={t('thread.searchNext')} disabled={!hits.length} onClick={() => go(1)}>
        <ChevronDown size={20} />
      </IconButton>
    </search>
  );
}

const NO_SEARCH_MATCHES: readonly ChatMessage[] = [];

function useHits(did: Did, wanted: string): readonly ChatMessage[] {
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const contacts = useApp((state) => state.contacts);
  const me = useApp((state) => state.myIdentity);
  return useMemo(() => {
    const words = searchWords(wanted);
    return words.length
      ? messages.filter((message) => holdsWords(messagePreviewText(message, { contacts, me }).toLowerCase(), words))
      : NO_SEARCH_MATCHES;
  }, [messages, contacts, me, wanted]);
}
