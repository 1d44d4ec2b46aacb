/*
 * Shows a dialog whose buttons leave the meeting, end it for everybody or only close the dialog.
 * The first two hand over to the `meetings` service and do not close the dialog themselves.
 */
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, Dialog, useCloseLayer } from '../../ui';
import styles from './EndMeetingSheet.module.css';

/** Asks the meeting's host whether to leave the meeting or to end it for everybody. */
export function EndMeetingSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  return (
    <Dialog title={t('meeting.manageTitle')} text={t('meeting.managePrompt')} onClose={onClose}>
      <Choices />
    </Dialog>
  );
}

/**
 * A component of its own, so that `useCloseLayer` is called inside the `Dialog` and not above it.
 */
function Choices() {
  const t = useT();
  const { meetings } = useServices();
  const close = useCloseLayer();
  return (
    <div className={styles.choices}>
      <Button wide onClick={() => void meetings.leaveMeeting()}>
        {t('meeting.leaveOnly')}
      </Button>
      <Button wide variant="danger" onClick={meetings.endMeetingForEveryone}>
        {t('meeting.endAll')}
      </Button>
      <Button wide onClick={close}>
        {t('meeting.cancel')}
      </Button>
    </div>
  );
}
