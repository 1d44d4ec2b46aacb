/*
 * Lists a group's members with a search filter, a way into a private chat with each of the others,
 * and management actions for those the user outranks. The section holds the search text, filters
 * the members and hands each row its member, that person's code and the whole group info. A row
 * keeps its own expanded state, so several can be open at once. Pressing a row closes the sheet
 * and opens the chat, while the button at its end unfolds the actions.
 */
import { Crown, MoreVertical, SearchX } from 'lucide-react';
import { useId, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { findContact } from '../../messaging/contactList';
import { addUnconfirmed } from '../../messaging/contacts/isConfirmedPeer';
import { usePersonCodes } from '../../messaging/contacts/usePersonCodes';
import { canKickMember } from '../../protocol/groups/roles';
import { ContactAvatar, EmptyState, IconButton, ListRow, LongList, SearchField, Tag, useCloseLayer } from '../../ui';
import styles from './GroupMembersSection.module.css';
import { MemberActions } from './MemberActions';
import type { GroupInfo, GroupMember, OpenGroup } from './useGroupInfo';

/**
 * A group of three shows no search field, and a group of four does.
 */
const MIN_MEMBERS_FOR_SEARCH_FIELD = 4;

/** The members of a group, with what the user may do to each of them. */
export function GroupMembersSection({ info }: { info: GroupInfo }) {
  const t = useT();
  const codeOf = usePersonCodes();
  const [query, setQuery] = useState('');
  const { members, status } = info;
  const wanted = query.trim().toLowerCase();
  // The line breaks keep a query from matching across two values, such as the end of a name and
  // the start of a code. Matching ignores case and outer spaces: " ANN " becomes "ann" and finds
  // "Joanna". An empty query is contained in every string, so it keeps all members.
  const found = members.filter(({ name, did }) => `${name}\n${codeOf(did)}\n${did}`.toLowerCase().includes(wanted));
  return (
    <section className={styles.section}>
      <h3 className={styles.title}>
        {t('group.memberCount', { n: members.length })}
        {status === 'dissolved' && t('group.dissolved')}
        {status === 'removed' && t('group.notInGroup')}
      </h3>
      {members.length >= MIN_MEMBERS_FOR_SEARCH_FIELD && (
        <SearchField className={styles.search} label={t('group.searchMembers')} value={query} onChange={setQuery} />
      )}
      <LongList items={found}>
        {(member) => <Member key={member.did} member={member} code={codeOf(member.did)} info={info} />}
      </LongList>
      {!found.length && <EmptyState icon={<SearchX size={28} />} title={t('group.noMemberMatch')} />}
    </section>
  );
}

/** The owner and admins may manage members with a lower role. */
const mayManage = (info: GroupInfo, { isSelf, role }: GroupMember): info is OpenGroup =>
  info.status === 'open' && !isSelf && canKickMember(info.role, role);

/**
 * mayManage is asked twice: for the button and again for the panel. If the user's role or the
 * group's status changes while the panel is unfolded, it disappears although isExpanded is still
 * true. The check also narrows info to OpenGroup for MemberActions.
 */
function Member({ member, code, info }: { member: GroupMember; code: string; info: GroupInfo }) {
  const t = useT();
  // Links the button to its panel for screen readers. The button refers to this id only while the
  // panel is rendered.
  const actionsId = useId();
  const open = useOpenChat();
  const [isExpanded, setExpanded] = useState(false);
  const { name, contact, isSelf, role, isMuted } = member;
  return (
    <li>
      <ListRow
        avatar={<ContactAvatar contact={contact} size={40} />}
        title={isSelf ? name + t('group.me') : name}
        marks={
          <>
            {role === 'owner' && (
              <Tag tone="accent">
                <Crown size={11} aria-hidden="true" /> {t('groupSys.owner')}
              </Tag>
            )}
            {role === 'admin' && <Tag>{t('group.admin')}</Tag>}
            {isMuted && <Tag tone="warning">{t('group.muteAllActiveBadge')}</Tag>}
          </>
        }
        second={<span className={styles.code}>{code}</span>}
        onPress={isSelf ? undefined : () => open(member)}
        actions={
          mayManage(info, member) && (
            <IconButton
              label={`${t('common.more')}: ${name}`}
              aria-expanded={isExpanded}
              aria-controls={isExpanded ? actionsId : undefined}
              onClick={() => {
                Haptics.light();
                setExpanded(!isExpanded);
              }}
            >
              <MoreVertical size={20} />
            </IconButton>
          )
        }
      />
      {isExpanded && mayManage(info, member) && <MemberActions id={actionsId} info={info} member={member} />}
    </li>
  );
}

/** Opens a chat with a member. Most members are not in the contact list, so they are added to it as unconfirmed. */
function useOpenChat() {
  const store = useStore();
  const { threads } = useServices();
  const close = useCloseLayer();
  return ({ did, name }: GroupMember) => {
    Haptics.light();
    // Returning the same list for a known person leaves that contact's data untouched. The entry
    // is written before openThread runs, so the contact is already in the store when the chat
    // opens.
    store.set('contacts', (all) => (findContact(all, did) ? all : addUnconfirmed(all, did, name)));
    close();
    threads.openThread(did);
  };
}
