/*
 * Shows the field for writing a comment, with a row of emoji above it. The text belongs to the
 * parent: typed characters and emoji go out through `onChangeText` and come back as `text`. Enter
 * and the button both lead to `onSend`, which needs no argument because the parent already has the
 * text.
 */
import { X } from 'lucide-react';
import { useRef } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import type { MomentComment } from '../../protocol/moments';
import { Button, IconButton, isEnter, sideways, TextField, useEscape } from '../../ui';
import styles from './MomentCommentBar.module.css';
import { useNames } from './people';

const MOMENTS_QUICK_EMOJI = ['👍', '❤️', '😂', '🎉', '🔥', '👏', '😭', '🥰'];
const MAX_POST_COMMENT_CHARS = 500;

type Props = {
  /** The comment that the user is answering, if any. */
  answered?: MomentComment;
  text: string;
  onChangeText(text: string): void;
  onSend(): void;
  onClose(): void;
};

/** The text field for a comment, below the posts. */
export function MomentCommentBar({ answered, text, onChangeText, onSend, onClose }: Props) {
  const t = useT();
  const nameOf = useNames();
  const field = useRef<HTMLInputElement>(null);
  useEscape(onClose);
  // Serves as placeholder and as hidden label, so a screen reader also says who is being answered.
  const label = answered
    ? t('moments.reply', { name: nameOf(answered.authorDid, answered.authorName) })
    : t('moments.writeComment');
  return (
    <section className={styles.bar} aria-label={t('moments.comment')}>
      <div {...sideways} className={styles.emoji}>
        {MOMENTS_QUICK_EMOJI.map((emoji) => (
          <button
            key={emoji}
            type="button"
            onClick={() => {
              // The emoji goes to the end of the text, not to the cursor. `maxLength` limits only
              // what the user types, so the limit is applied here too: a text of 500 characters
              // stays as it is.
              onChangeText((text + emoji).slice(0, MAX_POST_COMMENT_CHARS));
              // The press moved the focus to the emoji button. Moving it back lets the user type
              // on.
              field.current?.focus();
            }}
          >
            {emoji}
          </button>
        ))}
      </div>
      <div className={styles.row}>
        <TextField
          ref={field}
          label={label}
          hideLabel
          placeholder={label}
          value={text}
          onChange={onChangeText}
          maxLength={MAX_POST_COMMENT_CHARS}
          autoComplete="off"
          autoFocus
          onKeyDown={(event) => {
            if (!isEnter(event)) return;
            // Sending moves the focus to a button. Without this, the same Enter key would then press that button.
            event.preventDefault();
            onSend();
          }}
        />
        <Button variant="primary" disabled={!text.trim()} onClick={onSend}>
          {t('moments.send')}
        </Button>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X size={22} />
        </IconButton>
      </div>
    </section>
  );
}
