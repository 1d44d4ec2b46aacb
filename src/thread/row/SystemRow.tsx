import type { ReactNode } from 'react';
import { useApp } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import { senderDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage, Contact, Identity } from '../../foundation/records';
import { translate } from '../../foundation/translate';
import { findGroup } from '../../messaging/contactList';
import { verifiedRecordFor } from '../../messaging/stored/contactStore';
import { recalledNoticeText, systemMessageText } from '../../messaging/wording/systemMessageText';
import { messageContent } from '../../protocol/messageContent';
import type { RedPacketClaimBody } from '../../protocol/structuredBody';
import { classes } from '../../ui';
import styles from './SystemRow.module.css';
import { useThreadScene } from './threadScene';

type Props = { message: ChatMessage; isFocused: boolean };

/** A notice in the middle of the conversation, such as "Bea joined". A search can find it and scroll to it. */
export const SystemRow = ({ message, isFocused }: Props) => (
  <div className={styles.row} data-msg-id={message.id} data-focused={isFocused || undefined}>
    <NoticeOf message={message} />
  </div>
);

/** The content of a notice. Empty for signals about which the user is told nothing. */
function NoticeOf({ message }: Pick<Props, 'message'>) {
  const { contact, contacts, me } = useThreadScene();
  const { card } = messageContent(message);
  if (message.isSystem) {
    const text = systemMessageText(message, { isGroup: contact.isGroup, contacts, me });
    if (!text) return null;
    if (message.needsSafetyCheck) return <SafetyNotice message={message} text={text} />;
    return (
      <Notice>
        {text}
        {message.isSelf && <WaitingMark message={message} />}
        {message.canSyncGroup && <SyncButton message={message} />}
      </Notice>
    );
  }
  if (card?.type === 'red_packet_claim_v1') return <Notice>🧧 {claimText(card, message, contacts, me)}</Notice>;
  return <RecalledNotice message={message} />;
}

const Notice = ({ warns, children }: { warns?: boolean; children: ReactNode }) => (
  <p className={classes(styles.notice, warns && styles.warning)}>{children}</p>
);

/** A button that asks the group's members for the keys of messages that this device cannot decrypt yet. */
function SyncButton({ message }: Pick<Props, 'message'>) {
  const t = useT();
  const { did, actions } = useThreadScene();
  if (!actions.syncGroupKey) return null;
  return (
    <button type="button" className={styles.action} onClick={() => actions.syncGroupKey?.(message.groupId ?? did)}>
      {t('groupErr.syncGroupKey')}
    </button>
  );
}

/** A mark at the notice of the user's own change to a group. It is shown until the gateway has accepted the change. */
function WaitingMark({ message }: Pick<Props, 'message'>) {
  const t = useT();
  const { contact } = useThreadScene();
  const waits = useApp(({ groups }) => findGroup(groups, contact.did)?.waiting?.includes(message.id));
  return waits ? <span className={styles.waits}> · {t('groupSys.waits')}</span> : null;
}

function SafetyNotice({ message, text }: { message: ChatMessage; text: string }) {
  const t = useT();
  const { actions } = useThreadScene();
  const isVerified = useApp((state) => Boolean(verifiedRecordFor(state.verifiedPeers, message.senderDid)));
  return (
    <Notice warns>
      {text}
      {!isVerified && (
        <button type="button" className={styles.action} onClick={() => actions.showSafety(message.senderDid)}>
          {t('thread.verifyNow')}
        </button>
      )}
    </Notice>
  );
}

function RecalledNotice({ message }: { message: ChatMessage }) {
  const t = useT();
  const { contacts, me, actions } = useThreadScene();
  const { body, media, pendingMedia, card } = messageContent({ text: (message.isSelf && message.recalledText) || '' });
  const isText = !media && !pendingMedia && !card;
  return (
    <Notice>
      {recalledNoticeText(message, contacts, me)}
      {message.isChangeWaiting && <span title={t('msg.changeWaitsHint')}>{` · ${t('msg.changeWaits')}`}</span>}
      {body && isText && (
        <button type="button" className={styles.action} onClick={() => actions.reEdit(body)}>
          {t('msg.reEdit')}
        </button>
      )}
    </Notice>
  );
}

/**
 * The text of the notice that somebody claimed a share of a red packet (a gift of money). The message itself could name anybody as that
 * person. So the notice always names the message's sender, and nobody can claim money in another person's name.
 */
function claimText(
  { senderDid, senderName: sender }: RedPacketClaimBody,
  { isSelf, senderDid: claimerDid }: ChatMessage,
  contacts: readonly Contact[],
  me: Identity | null,
): string {
  const names = { sender, claimer: senderDisplayName(claimerDid, contacts, me) };
  if (isSelf) return translate('redPacket.sysClaimedByMe', names);
  return translate(sameDid(senderDid, me?.did) ? 'redPacket.sysClaimedMine' : 'redPacket.sysClaimedOther', names);
}
