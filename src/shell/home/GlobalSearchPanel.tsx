import { ArrowLeftRight, Clock, File, Image, Link, Mic, Search } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { didShortCode } from '../../foundation/did';
import { contactDisplayName, contactOrDidName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did, MessageId } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import {
  type GlobalSearchResult,
  type MessageSearchHit,
  SEARCH_TIME_RANGES,
  type SearchQuery,
  type SearchTimeRange,
} from '../../messaging/search/GlobalSearch';
import { SearchHistory } from '../../messaging/search/SearchHistory';
import { SEARCH_CATEGORIES, type SearchCategory } from '../../messaging/search/searchText';
import { useGlobalSearch } from '../../messaging/search/useGlobalSearch';
import { chatListTimeLabel } from '../../messaging/wording/timeLabels';
import { Chip, ContactAvatar, EmptyState, Highlight, ListRow, PillTabs, RowList, Spinner, Tag } from '../../ui';
import styles from './GlobalSearchPanel.module.css';

const MAX_MESSAGES_IN_SEARCH_RESULTS = 60;
const MAX_LENGTH_OF_NAME_PART_SHOWN_IN_SEARCH_RESULT = 40;
const MAX_SEARCH_RESULT_SNIPPET_LENGTH = 80;

type Kind = Exclude<SearchCategory, 'all'>;

const SEARCH_CATEGORY_LABELS = {
  all: 'chats.catAll',
  media: 'chats.catMedia',
  audio: 'chats.catAudio',
  file: 'chats.catFile',
  transfer: 'chats.catTransfer',
  link: 'chats.catLink',
} satisfies Record<SearchCategory, TextKey>;

const CATEGORY_ICONS: Record<Kind, ReactNode> = {
  media: <Image size={16} />,
  audio: <Mic size={16} />,
  file: <File size={16} />,
  transfer: <ArrowLeftRight size={16} />,
  link: <Link size={16} />,
};

const SEARCH_TIME_RANGE_LABELS = {
  all: 'chats.timeAll',
  today: 'chats.timeToday',
  week: 'chats.timeWeek',
  month: 'chats.timeMonth',
} satisfies Record<SearchTimeRange, TextKey>;

const asksNothing = ({ query, category, timeRange }: SearchQuery) =>
  query === '' && category === 'all' && timeRange === 'all';

const withTap =
  <A extends unknown[]>(action: (...args: A) => void) =>
  (...args: A) => {
    Haptics.light();
    action(...args);
  };

type Props = { query: string; onQueryChange(query: string): void; onClose(): void };

/** The search in all chats. It replaces the chat list while the user searches. */
export function GlobalSearchPanel({ query, onQueryChange, onClose }: Props) {
  const t = useT();
  const { threads } = useServices();
  const [category, setCategory] = useState<SearchCategory>('all');
  const [timeRange, setTimeRange] = useState<SearchTimeRange>('all');
  const wanted = query.trim();
  const asked = useMemo(
    () => ({ query: wanted, category, timeRange, limit: MAX_MESSAGES_IN_SEARCH_RESULTS }),
    [wanted, category, timeRange],
  );
  const result = useGlobalSearch(asked);

  function open(did: Did, focusMsgId?: MessageId) {
    SearchHistory.addQuery(query);
    onClose();
    threads.openThread(did, { focusMsgId });
  }

  return (
    <>
      <PillTabs
        label={t('chats.searchCategories')}
        tabs={SEARCH_CATEGORIES.map((id) => ({
          id,
          label: t(SEARCH_CATEGORY_LABELS[id]),
          icon: id !== 'all' && CATEGORY_ICONS[id],
          count: result?.categoryCounts[id],
        }))}
        active={category}
        onSelect={withTap((id: SearchCategory) => setCategory(id))}
      />
      <PillTabs
        label={t('chats.timeAll')}
        tabs={SEARCH_TIME_RANGES.map((id) => ({
          id,
          label: t(SEARCH_TIME_RANGE_LABELS[id]),
          icon: id === 'all' && <Clock size={16} />,
        }))}
        active={timeRange}
        onSelect={withTap((id: SearchTimeRange) => setTimeRange(id))}
      />
      {asksNothing(asked) ? (
        <Guide onCategory={setCategory} onQuery={onQueryChange} />
      ) : (
        result && !asksNothing(result.query) && <Results result={result} onOpen={open} />
      )}
    </>
  );
}

function Guide({ onCategory, onQuery }: { onCategory(category: SearchCategory): void; onQuery(query: string): void }) {
  const t = useT();
  const [history, setHistory] = useState(SearchHistory.getHistory);
  return (
    <>
      <h2 className={styles.title}>{t('chats.searchCategories')}</h2>
      <div className={styles.tiles}>
        {(Object.keys(CATEGORY_ICONS) as Kind[]).map((id) => (
          <button key={id} type="button" className={styles.tile} onClick={withTap(() => onCategory(id))}>
            {CATEGORY_ICONS[id]}
            {t(SEARCH_CATEGORY_LABELS[id])}
          </button>
        ))}
      </div>
      {history.length > 0 && (
        <>
          <div className={styles.heading}>
            <h2 className={styles.title}>{t('chats.searchRecent')}</h2>
            <button
              type="button"
              className={styles.clear}
              onClick={() => {
                Haptics.medium();
                SearchHistory.clear();
                setHistory([]);
              }}
            >
              {t('chats.searchClearHistory')}
            </button>
          </div>
          <div className={styles.recent}>
            {history.map((entry) => (
              <Chip
                key={entry}
                onPress={withTap(() => {
                  SearchHistory.addQuery(entry);
                  onQuery(entry);
                })}
                onRemove={withTap(() => {
                  SearchHistory.removeQuery(entry);
                  setHistory(SearchHistory.getHistory());
                })}
              >
                {entry}
              </Chip>
            ))}
          </div>
        </>
      )}
      <p className={styles.hint}>{t('chats.searchEmptyHint')}</p>
    </>
  );
}

function Results({ result, onOpen }: { result: GlobalSearchResult; onOpen(did: Did, focusMsgId?: MessageId): void }) {
  const t = useT();
  const { contacts, messages, totalMessagesMatched, isWhole } = result;
  const { query, category = 'all' } = result.query;
  if (!contacts.length && !messages.length) {
    if (!isWhole) return <Spinner className={styles.searching} label={t('common.loading')} />;
    const missing = query || t(SEARCH_CATEGORY_LABELS[category]);
    return <EmptyState icon={<Search size={30} />} title={t('thread.searchNoMatch', { q: missing })} />;
  }
  return (
    <>
      {/* `aria-busy` makes screen readers wait until the search is complete and the number is final. */}
      <p className={styles.summary} role="status" aria-busy={!isWhole}>
        {t('chats.searchHitsCount', { n: totalMessagesMatched + contacts.length })}
      </p>
      <RowList>
        {contacts.length > 0 && <h2 className={styles.title}>{t('chats.contactsHit')}</h2>}
        {contacts.map((contact) => (
          <ContactHit key={contact.did} contact={contact} query={query} onPress={withTap(() => onOpen(contact.did))} />
        ))}
        {messages.length > 0 && <h2 className={styles.title}>{t('chats.messagesHit')}</h2>}
        {messages.map((hit) => (
          <MessageHit
            key={`${hit.did} ${hit.message.id}`}
            hit={hit}
            query={query}
            onPress={withTap(() => onOpen(hit.did, hit.message.id))}
          />
        ))}
      </RowList>
    </>
  );
}

function ContactHit({ contact, query, onPress }: { contact: Contact; query: string; onPress(): void }) {
  const t = useT();
  return (
    <ListRow
      avatar={<ContactAvatar contact={contact} size={44} />}
      title={
        <Highlight
          text={contactDisplayName(contact)}
          query={query}
          maxLength={MAX_LENGTH_OF_NAME_PART_SHOWN_IN_SEARCH_RESULT}
        />
      }
      marks={contact.isGroup && <Tag>{t('chats.badgeGroup')}</Tag>}
      second={<Highlight text={didShortCode(contact.did)} query={query} />}
      onPress={onPress}
    />
  );
}

function MessageHit({ hit, query, onPress }: { hit: MessageSearchHit; query: string; onPress(): void }) {
  const t = useT();
  const { did, contact, timestamp, category, snippet } = hit;
  return (
    <ListRow
      avatar={<ContactAvatar contact={contact ?? { did, name: '' }} size={44} />}
      title={contactOrDidName(contact, did)}
      marks={category !== 'all' && <Tag>{t(SEARCH_CATEGORY_LABELS[category])}</Tag>}
      second={<Highlight text={snippet} query={query} maxLength={MAX_SEARCH_RESULT_SNIPPET_LENGTH} />}
      right={chatListTimeLabel(timestamp)}
      onPress={onPress}
    />
  );
}
