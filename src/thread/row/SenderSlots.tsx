/**
 * The sender's profile picture beside the first of several messages that they sent shortly after each other, and their name above it. In a
 * group, a click on the picture or the name puts a mention of the sender into the composer.
 */
import { Sparkles } from 'lucide-react';
import { isAgentDid } from '../../foundation/did';
import { givenName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { Avatar, useAvatarPhoto } from '../../ui';
import styles from './SenderSlots.module.css';
import { senderVisualFor } from './senderVisual';
import { useThreadScene } from './threadScene';

/**
 * Pixels, passed to `Avatar` as its size.
 */
const MESSAGE_SENDER_AVATAR_SIZE_PX = 34;

/**
 * Shared by the picture and the name, so that both show the same sender and follow the same rule
 * about mentions. `mention` is either false or a set of button props, so callers can test it and
 * then spread it into a button.
 */
function useSender(message: ChatMessage) {
  const t = useT();
  const scene = useThreadScene();
  const visual = senderVisualFor(message, scene);
  // All four conditions must hold: a group, still open, and a message neither from the user nor
  // from an agent. Otherwise the picture and the name are plain text or images without a click.
  const canMention = scene.contact.isGroup && !scene.isClosed && !message.isSelf && !isAgentDid(message.senderDid);
  return {
    visual,
    mention: canMention && {
      title: t('thread.tapAvatarToMention'),
      tabIndex: -1,
      // The composer gets the given name, which is looked up at the moment of the click and can
      // differ from the `visual.name` shown in the row.
      onClick: () => scene.actions.mention(givenName(message.senderDid, scene.contacts)),
    },
  };
}

export function SenderAvatarSlot({ message, inert }: { message: ChatMessage; inert: boolean }) {
  // The avatar is built before the branch below, so its `useAvatarPhoto` hook runs in every
  // render, whether or not a mention is possible.
  const { visual, mention } = useSender(message);
  const avatar = (
    <Avatar
      name={visual.name}
      seed={message.senderDid}
      src={useAvatarPhoto(visual.avatarRef)}
      emoji={visual.emoji}
      size={MESSAGE_SENDER_AVATAR_SIZE_PX}
    />
  );
  // `inert` matters only for the button, because the plain span has nothing to click or focus.
  return mention ? (
    <button
      type="button"
      inert={inert}
      className={styles.slot}
      aria-label={`${mention.title}: ${visual.name}`}
      {...mention}
    >
      {avatar}
    </button>
  ) : (
    <span className={styles.slot}>{avatar}</span>
  );
}

export function SenderLabel({ message }: { message: ChatMessage }) {
  // This hook must stay above the early return for agents, since React needs the same hooks in
  // every render.
  const { visual, mention } = useSender(message);
  if (isAgentDid(message.senderDid))
    return (
      <span className={styles.assistant}>
        <Sparkles size={12} aria-hidden="true" />
        {visual.name}
      </span>
    );
  return mention ? (
    <button type="button" className={styles.label} {...mention}>
      {visual.name}
    </button>
  ) : (
    <span className={styles.label}>{visual.name}</span>
  );
}
