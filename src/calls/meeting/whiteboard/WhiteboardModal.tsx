import { X } from 'lucide-react';
import { useState } from 'react';
import { useApp, useServices } from '../../../foundation/app';
import { sharedNow } from '../../../foundation/clock';
import { useT } from '../../../foundation/LocaleProvider';
import type { Sheets } from '../../../foundation/sheets';
import { FullScreenLayer, IconButton, useCloseLayer } from '../../../ui';
import { MeetingMuteButton } from '../../MuteButton';
import { useWhiteboard } from './useWhiteboard';
import { WhiteboardCanvas } from './WhiteboardCanvas';
import styles from './WhiteboardModal.module.css';
import { renderToPng } from './WhiteboardRenderer';
import { type Tools, WhiteboardToolbar } from './WhiteboardToolbar';

type Props = Sheets['whiteboard'] & { onClose(): void };

/** Belongs to its group for as long as it is open, whatever becomes of the meeting. */
export function WhiteboardModal({ onClose, ...about }: Props) {
  const t = useT();
  return (
    <FullScreenLayer wide unasked label={t('whiteboard.title', { name: about.chatName })} onClose={onClose}>
      <Whiteboard {...about} />
    </FullScreenLayer>
  );
}

function Whiteboard({ chatId, chatName }: Sheets['whiteboard']) {
  const t = useT();
  const close = useCloseLayer();
  const { overlays, attachments, meetings, toast } = useServices();
  const meeting = useApp((state) => state.meetingUi);
  const { engine, whoDraws } = useWhiteboard(chatId);
  const [tools, setTools] = useState<Tools>({ tool: 'pen', color: '#3b82f6', width: '4' });
  const [isSending, setSending] = useState(false);

  async function clear(title = t('whiteboard.clear')) {
    const [text, confirmLabel] = [t('whiteboard.confirmClear'), t('whiteboard.clear')];
    if (await overlays.confirm({ title, text, confirmLabel, danger: true })) engine.clearCanvas();
  }

  async function send() {
    setSending(true);
    try {
      const picture = await renderToPng(engine.getElements(), sharedNow());
      // Where nothing may be sent, the user was told why, and keeps the drawing.
      if (!(await attachments.send(chatId, [picture]))) return;
      toast(t('whiteboard.sentToast'));
      close();
    } catch (error) {
      console.warn('[WhiteboardModal] Export error:', error);
      toast(t('whiteboard.exportFail'));
    } finally {
      setSending(false);
    }
  }

  const title = t('whiteboard.title', { name: chatName });
  return (
    <>
      <header className={styles.header}>
        <div className={styles.about}>
          <h1>🎨 {title}</h1>
          <p role="status">{whoDraws && t('whiteboard.drawing', { name: whoDraws })}</p>
        </div>
        {/* Whoever closed the board to be silent would lose the drawing. */}
        {meeting && <MeetingMuteButton muted={meeting.muted} onToggle={meetings.toggleMute} />}
        <IconButton label={t('common.close')} onClick={close}>
          <X size={24} />
        </IconButton>
      </header>
      <WhiteboardToolbar
        tools={tools}
        onSelect={(changed) => setTools((old) => ({ ...old, ...changed }))}
        onClear={() => void clear()}
        onExport={isSending ? null : () => void send()}
      />
      <WhiteboardCanvas
        engine={engine}
        tool={tools.tool}
        color={tools.color}
        strokeWidth={Number(tools.width)}
        label={title}
        onFull={() => void clear(t('whiteboard.full'))}
      />
    </>
  );
}
