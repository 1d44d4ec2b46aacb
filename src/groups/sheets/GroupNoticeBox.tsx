/*
 * Shows a group's announcement and lets the user write, change or clear it in place. The draft
 * from useEditor decides what is rendered: null means the text is only shown, and a string, even
 * an empty one, means the editor is open. Saving and clearing both go through save, which runs the
 * request with useChange and closes the editor only on success.
 */
import { type KeyboardEvent, useId } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import { MAX_GROUP_ANNOUNCEMENT_LENGTH } from '../../protocol/groups/groupPayloads';
import { Button, TextArea } from '../../ui';
import styles from './GroupNoticeBox.module.css';
import { useChange } from './GroupSheet';
import { NoticeByline } from './NoticeByline';
import { useEditor } from './useEditor';
import type { GroupInfo } from './useGroupInfo';

/**
 * Shows the beginning of a group's announcement. A tap opens the whole text. Every member can try to edit it here, and is told if they may
 * not.
 */
export function GroupNoticeBox({ info: { groupId, notice, status } }: { info: GroupInfo }) {
  const t = useT();
  const store = useStore();
  const { groupActions } = useServices();
  const [isBusy, change] = useChange('group.noticeFail');
  // The draft starts from the present announcement, or empty if there is none. Test it against
  // null and not for truthiness, because an emptied draft is still an open editor.
  const { frame, text, setText, open, close } = useEditor(notice?.text ?? '');
  const titleId = useId();
  const isOpen = status === 'open';

  async function save(next: string) {
    // The result is false if the request failed or another change was still running. The editor
    // then stays open with the draft, so no typed text is lost. The clear button passes '', and a
    // draft of spaces only is trimmed to the same value.
    if (await change(() => groupActions.handleUpdateGroupNotice(groupId, next.trim()), 'light')) close();
  }

  function onKeyDown(event: KeyboardEvent) {
    // While an input method is composing a character, Escape belongs to that composition and must
    // not discard the draft.
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
    // Marks the key press as handled, so that Escape ends the editing and not the whole sheet.
    event.preventDefault();
    close();
  }

  return (
    <section ref={frame} className={styles.box} aria-labelledby={titleId}>
      <header className={styles.head}>
        <h3 id={titleId}>{t('group.noticeTitle')}</h3>
        {isOpen && (
          <button
            type="button"
            className={styles.action}
            onClick={() => {
              // The same button opens and cancels the editor. Cancelling returns early, without
              // the tap feedback.
              if (text !== null) return close();
              Haptics.light();
              open();
            }}
          >
            {t(text !== null ? 'common.cancel' : notice ? 'group.editNotice' : 'group.setNotice')}
          </button>
        )}
      </header>
      {isOpen && text !== null ? (
        <>
          <TextArea
            label={t('group.noticeTitle')}
            hideLabel
            placeholder={t('group.noticePh')}
            value={text}
            onChange={setText}
            maxLength={MAX_GROUP_ANNOUNCEMENT_LENGTH}
            minRows={3}
            onKeyDown={onKeyDown}
            autoFocus
          />
          <div className={styles.buttons}>
            {notice && (
              <Button disabled={isBusy} onClick={() => void save('')}>
                {t('group.clearNotice')}
              </Button>
            )}
            <Button variant="primary" busy={isBusy && '…'} onClick={() => void save(text)}>
              {t('common.save')}
            </Button>
          </div>
        </>
      ) : notice ? (
        <>
          <button
            type="button"
            className={styles.text}
            dir="auto"
            onClick={() => openSheet(store, 'groupNotice', { groupId })}
          >
            {notice.text}
          </button>
          <NoticeByline notice={notice} />
        </>
      ) : (
        <p className={styles.none}>{t('group.noticeEmpty')}</p>
      )}
    </section>
  );
}
