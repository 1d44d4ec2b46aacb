/** Banners about the open thread, stacked under its header. */

import { ChevronRight, Hourglass, Megaphone, Pin, ShieldAlert, X } from 'lucide-react';
import { useMemo } from 'react';
import { useApp, useServices, useStore } from '../foundation/app';
import { cutText } from '../foundation/characters';
import { isPersonDid, normalizeDid } from '../foundation/did';
import { contactDisplayName, senderDisplayName } from '../foundation/displayNames';
import { useT } from '../foundation/LocaleProvider';
import type { ChatMessage, Contact } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { findGroup } from '../messaging/contactList';
import { messagesOf, updateMessages } from '../messaging/conversations';
import { selectNamed } from '../messaging/selectNamed';
import { selectWaitingCount } from '../messaging/selectWaitingCount';
import { verifiedRecordFor } from '../messaging/stored/contactStore';
import { connectionStatusLabel } from '../messaging/wording/connectionStatusLabel';
import { messagePreviewText } from '../messaging/wording/messagePreviewText';
import { Banner, IconButton } from '../ui';
import { BurnActiveBanner } from './BurnActiveBanner';
import { GroupForkNotice } from './GroupForkNotice';
import { NamesakeBanner } from './NamesakeBanner';
import styles from './ThreadBanners.module.css';

const MAX_PINNED_MESSAGE_PREVIEW_LENGTH = 80;

export function ThreadBanners({ contact }: { contact: Contact }) {
  const { did } = contact;
  const FeatureBanners = useServices().features.thread.Banners;
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const isVerified = useApp((state) => Boolean(verifiedRecordFor(state.verifiedPeers, did)));
  const pinned = useMemo(() => messages.find((message) => message.pinned && !message.recalled), [messages]);
  const isDoubtful = useMemo(() => messages.some((message) => message.needsSafetyCheck), [messages]);

  return (
    <>
      {FeatureBanners && <FeatureBanners did={did} />}
      {contact.expireAfterSec ? <BurnActiveBanner did={did} /> : null}
      {contact.isGroup && <GroupForkNotice did={did} />}
      <ConnectionHint />
      <MissingMessagesBanner contact={contact} />
      {isPersonDid(did) && !contact.isAi && <NamesakeBanner contact={contact} />}
      {isDoubtful && !isVerified && isPersonDid(did) && !contact.isAi && <SessionResetBanner contact={contact} />}
      {contact.isGroup && <NoticeBanner contact={contact} />}
      {pinned && <PinnedBanner message={pinned} contact={contact} />}
    </>
  );
}

/** Says that some messages of this friend or group member are missing, and that the sender's app will send them again. */
function MissingMessagesBanner({ contact }: { contact: Contact }) {
  const t = useT();
  const contacts = useApp(selectNamed);
  const member = useApp((state) => state.missedMembers[normalizeDid(contact.did)]);
  if (!contact.owesTexts && !member) return null;
  const name = member ? senderDisplayName(member, contacts) : contactDisplayName(contact);
  return (
    <Banner wide icon={<Hourglass size={20} />} title={t('thread.onTheirWay')}>
      {t('thread.onTheirWayText', { name })}
    </Banner>
  );
}

/**
 * Says that the connection to the gateway is lost. The text appears after a short delay, because most connections are restored by then. It
 * covers the messages instead of moving them down.
 */
function ConnectionHint() {
  const t = useT();
  const store = useStore();
  const status = useApp((state) => state.gatewayStatus);
  const waiting = useApp(selectWaitingCount);
  if (status === 'ok') return null;
  const hasFailed = status === 'key_fail' || status === 'load_fail';
  return (
    <p role="status" className={styles.connection} data-failed={hasFailed || undefined}>
      {connectionStatusLabel(status, hasFailed ? 'bad' : '')}
      {waiting > 0 && (
        <button type="button" onClick={() => openSheet(store, 'outbox', {})}>
          {t('thread.connQueued', { n: waiting })}
        </button>
      )}
    </p>
  );
}

function SessionResetBanner({ contact }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  /**
   * Closes the warning that the encryption with this contact was set up anew. The warning is shown while any message has
   * `needsSafetyCheck`, so this removes the field from all of them.
   */
  const dismiss = () =>
    store.set('conversations', (all) =>
      updateMessages(all, contact.did, (messages) =>
        messages.map((message) => (message.needsSafetyCheck ? { ...message, needsSafetyCheck: undefined } : message)),
      ),
    );
  return (
    <Banner
      wide
      tone="danger"
      icon={<ShieldAlert size={20} />}
      title={t('reset.title')}
      action={{ label: t('reset.cta'), onPress: () => openSheet(store, 'safety', { did: contact.did }) }}
      onClose={dismiss}
    >
      {t('reset.body', { name: contactDisplayName(contact) })}
    </Banner>
  );
}

/**
 * The notice that a group's owner or admins have written for its members. After the user has closed it, it stays hidden until its text
 * changes or the page is reloaded.
 */
function NoticeBanner({ contact: { did } }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  const { openGroupNotice } = useServices().features.thread;
  const notice = useApp((state) => findGroup(state.groups, did)?.notice);
  const noticeKey = notice && String(notice.updatedAt || notice.text);
  const isDismissed = useApp((state) => state.dismissedNoticeKeys[normalizeDid(did)] === noticeKey);
  if (!notice?.text.trim() || isDismissed) return null;
  const dismiss = () =>
    store.set('dismissedNoticeKeys', (keys) => ({ ...keys, [normalizeDid(did)]: noticeKey as string }));
  return (
    <div className={styles.strip}>
      <button type="button" className={styles.main} disabled={!openGroupNotice} onClick={() => openGroupNotice?.(did)}>
        <Megaphone size={16} className={styles.icon} />
        <span className={styles.text}>
          <strong>{t('group.noticeTitle')}</strong> {notice.text}
        </span>
        {openGroupNotice && <ChevronRight size={16} />}
      </button>
      <IconButton label={t('common.close')} onClick={dismiss}>
        <X size={18} />
      </IconButton>
    </div>
  );
}

function PinnedBanner({ message, contact }: { message: ChatMessage; contact: Contact }) {
  const t = useT();
  const { messageActions } = useServices();
  const contacts = useApp(selectNamed);
  const me = useApp((state) => state.myIdentity);
  const preview = messagePreviewText(message, { isGroup: contact.isGroup, contacts, me });
  return (
    <div className={styles.strip}>
      <button
        type="button"
        className={styles.main}
        aria-label={t('thread.pinnedBannerAria')}
        onClick={() => void messageActions.jumpToMessage(message.id)}
      >
        <Pin size={16} className={styles.icon} />
        <span className={styles.text}>
          <strong>{t('thread.pinnedBanner')}</strong> {cutText(preview, MAX_PINNED_MESSAGE_PREVIEW_LENGTH)}
        </span>
      </button>
    </div>
  );
}
