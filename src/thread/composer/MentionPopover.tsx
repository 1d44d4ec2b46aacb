/*
 * Renders the choices as a column of buttons and passes the picked label to `onPick`. Each entry
 * of `members` pairs the contact that is shown with the word that is inserted, so what the user
 * reads and what lands in the text can differ. The same inserted words decide whether the
 * assistant's option appears. Focus lives in the DOM rather than in React state, and the arrow
 * keys move it from button to button.
 */
import { type KeyboardEvent, useMemo } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp } from '../../foundation/app';
import { withoutDid } from '../../foundation/did';
import { contactDisplayName, didFallbackName, givenName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { selectNamed } from '../../messaging/selectNamed';
import { Avatar, ContactAvatar, sideways, useEscape } from '../../ui';
import styles from './MentionPopover.module.css';

type Props = { contact: Contact; onPick(label: string): void; onClose(): void };

/** "@ai" in a group asks the assistant, unless a member of the group is called "ai". */
const ASSISTANT_MENTION_NAME = 'ai';
const MENTION_LIST_AVATAR_SIZE_PX = 28;

/** The list of names after "@" in a group: everyone, each member, and the assistant. */
export function MentionPopover({ contact, onPick, onClose }: Props) {
  const t = useT();
  const contacts = useApp(selectNamed);
  const myDid = useApp((state) => state.myIdentity?.did);
  const members = useMemo(
    () =>
      withoutDid(contact.memberDids, myDid).map((did) => {
        const member = findContact(contacts, did);
        return {
          contact: member ?? { did, name: didFallbackName(did) },
          call: givenName(did, contacts),
        };
      }),
    [contact, contacts, myDid],
  );
  useEscape(onClose);
  // Called while rendering, it only builds the click handler; `onPick` runs on the click. It does
  // not call `onClose`, so closing the list after a choice is up to the parent.
  const pick = (label: string) => () => {
    Haptics.light();
    onPick(label);
  };

  function onKeyDown(event: KeyboardEvent) {
    // The user may still hold down the Enter key with which they opened this list. That key press must not choose a name.
    if (event.key === 'Enter' && event.repeat) event.preventDefault();
    // Keys other than the arrows give undefined and return early, so Tab and a fresh Enter keep
    // their normal effect.
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const options = [...event.currentTarget.children] as HTMLElement[];
    // Focus does not wrap around. With four options, ArrowDown on the last one reads index 4,
    // finds nothing and leaves the focus there. The options must stay direct children of the list
    // for this lookup to work.
    options[options.indexOf(document.activeElement as HTMLElement) + step]?.focus();
  }

  return (
    <div {...sideways} className={styles.list} role="listbox" aria-label={t('group.mentionList')} onKeyDown={onKeyDown}>
      <button
        type="button"
        role="option"
        aria-selected={false}
        className={styles.option}
        title={t('group.mentionAllDesc')}
        onClick={pick(t('group.mentionAll'))}
      >
        <Avatar name={t('group.mentionAll')} emoji="👥" size={MENTION_LIST_AVATAR_SIZE_PX} />
        <span className={styles.name}>{t('group.mentionAll')}</span>
      </button>
      {members.map(({ contact, call }) => (
        <button
          key={contact.did}
          type="button"
          role="option"
          aria-selected={false}
          className={styles.option}
          onClick={pick(call)}
        >
          <ContactAvatar contact={contact} size={MENTION_LIST_AVATAR_SIZE_PX} />
          <span className={styles.name}>{contactDisplayName(contact)}</span>
        </button>
      ))}
      {!members.some(({ call }) => call.toLowerCase() === ASSISTANT_MENTION_NAME) && (
        <button
          type="button"
          role="option"
          aria-selected={false}
          className={styles.option}
          onClick={pick(ASSISTANT_MENTION_NAME)}
        >
          <Avatar name={t('ai.name')} emoji="🤖" size={MENTION_LIST_AVATAR_SIZE_PX} />
          <span>
            {t('ai.name')}
            <small className={styles.hint}>{t('ai.readByAll')}</small>
          </span>
        </button>
      )}
    </div>
  );
}
