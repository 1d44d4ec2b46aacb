/*
 * Draws one pill for each emoji in the message's reactions, followed by a button that opens the
 * picker for other emojis. The pills and the picker both end in the same `actions.react` call, so
 * nothing here changes the message itself. In a closed conversation the pills stay visible but are
 * disabled, and the add button is gone. A message from an agent has no add button either, but its
 * existing pills can still be clicked.
 */
import { SmilePlus } from 'lucide-react';
import { useState } from 'react';
import { includesDid, isAgentDid } from '../../foundation/did';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { reactionOf } from './messageActions';
import styles from './ReactionBar.module.css';
import { ReactionPicker } from './ReactionPicker';
import { useThreadScene } from './threadScene';

/** The reactions to a message. A click on one of them adds the user's own reaction with the same emoji, or removes it. */
export function ReactionBar({ message }: { message: ChatMessage }) {
  const t = useT();
  const { me, actions, isClosed } = useThreadScene();
  // Holds the add button's element while the picker is open and null while it is closed. One state
  // thus serves as the open flag and as the position for the picker.
  const [pickerAnchor, setPickerAnchor] = useState<HTMLElement | null>(null);
  // There may be no identity yet, but the checks below need a string, so null becomes an empty
  // one.
  const myDid = me?.did ?? '';
  return (
    <span className={styles.bar}>
      {message.reactions?.map(({ emoji, dids }) => (
        <button
          key={emoji}
          type="button"
          className={styles.pill}
          aria-pressed={includesDid(dids, myDid)}
          title={t('thread.reactors', { n: dids.length })}
          tabIndex={-1}
          disabled={isClosed}
          onClick={() => actions.react(message, emoji)}
        >
          {emoji}
          {dids.length > 1 && ` ${dids.length}`}
        </button>
      ))}
      {!isClosed && !isAgentDid(message.senderDid) && (
        <button
          type="button"
          className={styles.pill}
          title={t('thread.addReaction')}
          aria-label={t('thread.addReaction')}
          aria-expanded={pickerAnchor !== null}
          tabIndex={-1}
          onClick={({ currentTarget }) => setPickerAnchor(pickerAnchor ? null : currentTarget)}
        >
          <SmilePlus size={15} aria-hidden="true" />
        </button>
      )}
      {pickerAnchor && (
        <ReactionPicker
          anchor={pickerAnchor}
          currentReaction={reactionOf(message, myDid)}
          onSelectEmoji={(emoji) => actions.react(message, emoji)}
          onClose={() => setPickerAnchor(null)}
        />
      )}
    </span>
  );
}
