import { type KeyboardEvent, useMemo, useRef } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp } from '../../foundation/app';
import { withoutDid } from '../../foundation/did';
import { contactOrDidName, givenName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { selectNamed } from '../../messaging/selectNamed';
import { useEscape } from '../../ui';
import styles from './MentionPopover.module.css';

type Props = { contact: Contact; onPick(label: string): void; onClose(): void };

/** Whom a text to a group may call: everybody, or one of the others. */
export function MentionPopover({ contact, onPick, onClose }: Props) {
  const t = useT();
  const list = useRef<HTMLDivElement>(null);
  const contacts = useApp(selectNamed);
  const myDid = useApp((state) => state.myIdentity?.did);
  const members = useMemo(
    () =>
      withoutDid(contact.memberDids, myDid).map((did) => {
        const member = findContact(contacts, did);
        return {
          did,
          emoji: member?.avatarEmoji,
          label: contactOrDidName(member, did),
          call: givenName(did, contacts),
        };
      }),
    [contact, contacts, myDid],
  );
  useEscape(onClose);
  const pick = (label: string) => () => {
    Haptics.light();
    onPick(label);
  };

  function onKeyDown(event: KeyboardEvent) {
    // The one that led here, and is still held, chooses nobody.
    if (event.key === 'Enter' && event.repeat) event.preventDefault();
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const options = [...(list.current?.children ?? [])] as HTMLElement[];
    options[options.indexOf(document.activeElement as HTMLElement) + step]?.focus();
  }

  return (
    <div ref={list} className={styles.list} role="listbox" aria-label={t('group.mentionList')} onKeyDown={onKeyDown}>
      <button
        type="button"
        role="option"
        aria-selected={false}
        className={styles.option}
        title={t('group.mentionAllDesc')}
        onClick={pick(t('group.mentionAll'))}
      >
        @{t('group.mentionAll')}
      </button>
      {members.map(({ did, emoji, label, call }) => (
        <button
          key={did}
          type="button"
          role="option"
          aria-selected={false}
          className={styles.option}
          onClick={pick(call)}
        >
          {emoji} {label}
        </button>
      ))}
    </div>
  );
}
