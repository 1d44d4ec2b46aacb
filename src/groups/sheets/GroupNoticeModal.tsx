/*
 * Shows a group's full announcement in a sheet, with buttons to copy it, edit it or close the
 * sheet. The text is read live through useGroupInfo, so a change made meanwhile appears here, and
 * the sheet closes once the group or its announcement is gone. Editing is not done here: the
 * button leads on to the groupInfo sheet.
 */
import { Check, Copy, Megaphone, Pencil } from 'lucide-react';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { GroupId } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { BottomSheet, Button, useCloseLayer, useCopy } from '../../ui';
import styles from './GroupNoticeModal.module.css';
import { NoticeByline } from './NoticeByline';
import { useCloseWhen } from './useCloseWhen';
import { useGroupInfo } from './useGroupInfo';

/**
 * Two seconds, during which both the icon and the label of the copy button show the success.
 */
const SHOW_COPIED_LABEL_FOR_MS = 2_000;

/** Shows the whole announcement that the owner or an admin has written for a group. The user can copy it. */
export function GroupNoticeModal({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const t = useT();
  const info = useGroupInfo(groupId);
  // Must stay above the early return, because hooks have to run in the same order on every render.
  // The return below then renders nothing until the sheet has been closed.
  useCloseWhen(!info?.notice, onClose);
  if (!info?.notice) return null;
  const { name, notice, role, status } = info;
  return (
    <BottomSheet
      title={
        <span className={styles.title}>
          <Megaphone size={20} aria-hidden="true" /> {t('group.noticeTitle')}
        </span>
      }
      second={<span className={styles.group}>{name}</span>}
      footer={<Buttons groupId={groupId} text={notice.text} mayEdit={status === 'open' && role === 'owner'} />}
      onClose={onClose}
    >
      <NoticeByline notice={notice} />
      <p className={styles.text} dir="auto">
        {notice.text}
      </p>
    </BottomSheet>
  );
}

/**
 * A component of its own inside the sheet's footer, so useCloseLayer is called beneath BottomSheet
 * and not in the component that renders it.
 */
function Buttons({ groupId, text, mayEdit }: { groupId: GroupId; text: string; mayEdit: boolean }) {
  const t = useT();
  const store = useStore();
  const close = useCloseLayer();
  const [isCopied, copy] = useCopy(SHOW_COPIED_LABEL_FOR_MS);
  return (
    <>
      <Button icon={isCopied ? <Check size={18} /> : <Copy size={18} />} onClick={() => copy(text)}>
        {t(isCopied ? 'common.copied' : 'group.copyNotice')}
      </Button>
      {mayEdit && (
        <Button
          icon={<Pencil size={18} />}
          onClick={() => {
            // Closes this sheet first, so that groupInfo takes its place.
            close();
            openSheet(store, 'groupInfo', { groupId });
          }}
        >
          {t('common.edit')}
        </Button>
      )}
      <Button variant="primary" onClick={close}>
        {t('group.gotIt')}
      </Button>
    </>
  );
}
