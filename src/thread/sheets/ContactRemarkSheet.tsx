/*
 * Shows one contact in a sheet where the user can edit their own name for them and, if the contact
 * is a person, copy a code or start other actions. `ContactRemarkSheet` reads the contact from the
 * app state by its DID and chooses the rows by the kind of conversation. The text field and the
 * save button are in separate components, which are connected only by the id of the form. The rows
 * for adding, verifying and blocking close this sheet first and then hand over to a service or to
 * another sheet.
 */
import { Ban, Check, Copy, ShieldCheck, ShieldQuestion, UserPlus } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { didShortCode } from '../../foundation/did';
import { displayNickname } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { findContact, updateContact } from '../../messaging/contactList';
import { isBlocked } from '../../messaging/contacts/blocklist';
import { useCanAddFriend } from '../../messaging/contacts/useCanAddFriend';
import { conversationKind } from '../../messaging/conversationKind';
import { verifiedRecordFor } from '../../messaging/stored/contactStore';
import { BottomSheet, Button, SettingsRow, TextField, useCloseLayer, useCopy } from '../../ui';
import styles from './ContactRemarkSheet.module.css';

const MAX_DID_DIGITS_SHOWN_ON_COPY_BUTTON = 10;
const MAX_USER_CHOSEN_CONTACT_NAME_LENGTH = 40;
const SHOW_COPIED_CHECKMARK_FOR_MS = 1_200;

/**
 * The details of a contact: the name that the user has given them, a short code made from their DID, buttons to add or block them, and
 * their safety number. For a channel, this sheet only has the name.
 */
export function ContactRemarkSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  const contact = useApp((state) => findContact(state.contacts, did));
  // Connects the save button in the footer with the form, because the button is not inside the
  // form element.
  const formId = useId();
  const kind = contact && conversationKind(contact);
  // The contact is looked up in the current state, so the sheet also becomes empty if the contact
  // is removed while it is open. This return has to stay below the hooks, which React must call in
  // the same order each time.
  if (!contact || kind === 'assistant' || kind === 'group') return null;
  return (
    <BottomSheet
      title={t('remark.title')}
      second={t('remark.original', { name: displayNickname(contact.name) })}
      flush
      footer={<Buttons formId={formId} />}
      onClose={onClose}
    >
      <RemarkForm id={formId} contact={contact} />
      {kind === 'person' && (
        <>
          <CopyRow code={didShortCode(contact.did)} />
          <PersonRows contact={contact} />
        </>
      )}
    </BottomSheet>
  );
}

/**
 * Cancelling only closes the sheet, so the typed name is dropped. The save button has no handler
 * of its own: it submits the form with this id, and `save` in `RemarkForm` then stores the name
 * and closes the sheet.
 */
function Buttons({ formId }: { formId: string }) {
  const t = useT();
  const close = useCloseLayer();
  return (
    <>
      <Button onClick={close}>{t('common.cancel')}</Button>
      <Button variant="primary" submit form={formId}>
        {t('common.save')}
      </Button>
    </>
  );
}

function RemarkForm({ id, contact }: { id: string; contact: Contact }) {
  const t = useT();
  const store = useStore();
  const close = useCloseLayer();
  // The stored name is only the initial value. If the contact changes while the form is open, the
  // text that the user is typing is kept.
  const [remark, setRemark] = useState(contact.remark ?? '');

  function save(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page again.
    event.preventDefault();
    Haptics.medium();
    // The update starts from the list that the store passes in, and not from the contact that was
    // rendered, so other changes to the contact are kept. Spaces around the name are removed: "
    // Bea " is saved as "Bea", and a name of spaces only becomes undefined, which removes the
    // remark.
    store.set('contacts', (all) =>
      updateContact(all, contact.did, (old) => ({ ...old, remark: remark.trim() || undefined })),
    );
    close();
  }

  return (
    <form id={id} className={styles.form} onSubmit={save}>
      <TextField
        label={t('thread.setRemark')}
        hideLabel
        placeholder={t('remark.placeholder')}
        value={remark}
        onChange={setRemark}
        maxLength={MAX_USER_CHOSEN_CONTACT_NAME_LENGTH}
        autoFocus
      />
    </form>
  );
}

function CopyRow({ code }: { code: string }) {
  const t = useT();
  const [isCopied, copy] = useCopy(SHOW_COPIED_CHECKMARK_FOR_MS);
  // Only the label is shortened, and the whole code is copied. A code of 12 characters is shown as
  // its first 10 and "…", while one of exactly 10 is shown in full.
  const shown =
    code.length > MAX_DID_DIGITS_SHOWN_ON_COPY_BUTTON ? `${code.slice(0, MAX_DID_DIGITS_SHOWN_ON_COPY_BUTTON)}…` : code;
  return (
    <SettingsRow
      icon={isCopied ? <Check size={20} /> : <Copy size={20} />}
      title={isCopied ? t('remark.copied') : t('remark.copyCode', { code: shown })}
      chevron={false}
      onPress={() => copy(code)}
    />
  );
}

function PersonRows({ contact }: { contact: Contact }) {
  const { did, name } = contact;
  const t = useT();
  const store = useStore();
  const { conversationActions, friendActions } = useServices();
  const close = useCloseLayer();
  const canAddFriend = useCanAddFriend(contact);
  const isBlockedHere = useApp((state) => isBlocked(state.blockedPeers, did));
  const isVerified = useApp((state) => Boolean(verifiedRecordFor(state.verifiedPeers, did)));
  return (
    <>
      {canAddFriend && (
        <SettingsRow
          icon={<UserPlus size={20} />}
          title={t('chats.addFriendCta')}
          chevron={false}
          onPress={() => {
            // The sheet closes without waiting for the request, so its result cannot be shown
            // here.
            close();
            void friendActions.sendFriendRequest(did, name, 'chat');
          }}
        />
      )}
      <SettingsRow
        icon={isVerified ? <ShieldCheck size={20} /> : <ShieldQuestion size={20} />}
        title={t(isVerified ? 'sessionMenu.safetyOk' : 'sessionMenu.safety')}
        onPress={() => {
          Haptics.light();
          close();
          openSheet(store, 'safety', { did });
        }}
      />
      <SettingsRow
        icon={<Ban size={20} />}
        title={t(isBlockedHere ? 'sessionMenu.unblock' : 'sessionMenu.block')}
        danger={!isBlockedHere}
        onPress={() => {
          Haptics.warning();
          close();
          // The label, the warning colour and this choice all depend on the same `isBlockedHere`,
          // so the row does what its label says. Keep them together if one of them changes.
          if (isBlockedHere) conversationActions.unblockContact(did);
          else void conversationActions.blockContact(did);
        }}
      />
    </>
  );
}
