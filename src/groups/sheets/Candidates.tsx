import { Check, SearchX } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { usePersonCodes } from '../../messaging/contacts/usePersonCodes';
import { ContactAvatar, EmptyState, ListRow, LongList, SearchField } from '../../ui';
import styles from './GroupMemberPicker.module.css';

/** With more people than this, the list has a search field, because they do not fit on a screen. */
export const MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD = 8;

type Props = {
  candidates: readonly Contact[];
  picked: readonly Did[];
  onChange: ((picked: readonly Did[]) => void) | undefined;
};

/** A list of people to pick from, with a search field if there are many. */
export function Candidates({ candidates, picked, onChange }: Props) {
  const t = useT();
  const codeOf = usePersonCodes();
  const [query, setQuery] = useState('');
  const wanted = query.trim().toLowerCase();
  const found = candidates.filter((contact) =>
    `${contactDisplayName(contact)}\n${contact.name}\n${codeOf(contact.did)}\n${contact.did}`
      .toLowerCase()
      .includes(wanted),
  );
  return (
    <>
      <h3 className={styles.count} aria-live="polite">
        {t('group.pickMembers', { n: picked.length })}
      </h3>
      {candidates.length > MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD && (
        <SearchField className={styles.field} label={t('common.search')} value={query} onChange={setQuery} />
      )}
      <LongList items={found}>
        {(contact) => {
          const did = normalizeDid(contact.did);
          const isPicked = picked.includes(did);
          return (
            <li key={did}>
              <ListRow
                avatar={<ContactAvatar contact={contact} size={40} />}
                title={contactDisplayName(contact)}
                second={<span className={styles.code}>{codeOf(did)}</span>}
                right={
                  <span className={styles.check} data-checked={isPicked || undefined}>
                    {isPicked && <Check size={16} strokeWidth={3} aria-hidden="true" />}
                  </span>
                }
                checked={isPicked}
                onPress={() => {
                  Haptics.light();
                  onChange?.(isPicked ? picked.filter((one) => one !== did) : [...picked, did]);
                }}
              />
            </li>
          );
        }}
      </LongList>
      {!found.length && <EmptyState icon={<SearchX size={28} />} title={t('group.noMemberMatch')} />}
    </>
  );
}
