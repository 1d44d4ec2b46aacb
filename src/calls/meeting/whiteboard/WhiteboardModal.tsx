import { Maximize2, X } from 'lucide-react';
import { Activity, useEffect, useState } from 'react';
import { useApp, useServices, useStore } from '../../../foundation/app';
import { sharedNow } from '../../../foundation/clock';
import { sameDid } from '../../../foundation/did';
import { useT } from '../../../foundation/LocaleProvider';
import type { Sheets } from '../../../foundation/sheets';
import { FullScreenLayer, IconButton, useCloseLayer, useEscape } from '../../../ui';
import { MeetingMuteButton } from '../../MuteButton';
import { SmallWindow } from '../../SmallWindow';
import { useWhiteboard } from './useWhiteboard';
import { WhiteboardCanvas } from './WhiteboardCanvas';
import styles from './WhiteboardModal.module.css';
import { renderToPng } from './WhiteboardRenderer';
import { type Tools, WhiteboardToolbar } from './WhiteboardToolbar';

type Props = Sheets['whiteboard'] & { onClose(): void };

/**
 * The whiteboard of a group. It stays open when the meeting ends. While the user is on another screen, it is hidden and still receives the
 * strokes of other members.
 */
export function WhiteboardModal({ onClose, ...about }: Props) {
  const t = useT();
  const store = useStore();
  const board = useWhiteboard(about.chatId);
  const isAside = useApp((state) => state.isBoardAside);
  const isMeeting = useApp((state) => state.meetingUi !== null);
  const { hasDrawing } = board;
  useEffect(() => {
    store.set('hasDrawing', hasDrawing);
    return () => store.set('hasDrawing', false);
  }, [store, hasDrawing]);
  // When the whiteboard closes, the app forgets that it was hidden. Otherwise the next whiteboard would be hidden from its start.
  useEffect(() => () => store.set('isBoardAside', false), [store]);
  const isForgotten = isAside && !isMeeting && !hasDrawing;
  useEffect(() => {
    if (isForgotten) onClose();
  }, [isForgotten, onClose]);
  const title = t('whiteboard.title', { name: about.chatName });
  return (
    <>
      {/* The small window that leads back to a hidden whiteboard. During a meeting it is not needed, because the meeting has a button for
          that. */}
      {isAside && !isMeeting && (
        <SmallWindow
          label={title}
          expandLabel={t('meeting.expand')}
          onExpand={() => store.set('isBoardAside', false)}
          className={styles.small}
        >
          🎨 {t('whiteboard.collabBtn')}
          <Maximize2 size={14} aria-hidden="true" />
        </SmallWindow>
      )}
      <Activity mode={isAside ? 'hidden' : 'visible'}>
        <FullScreenLayer wide unfocused label={title} onClose={onClose}>
          <Whiteboard {...about} board={board} />
        </FullScreenLayer>
      </Activity>
    </>
  );
}

type BoardProps = Sheets['whiteboard'] & { board: ReturnType<typeof useWhiteboard> };

function Whiteboard({ chatId, chatName, board: { engine, whoDraws, hasDrawing } }: BoardProps) {
  const t = useT();
  const close = useCloseLayer();
  const { overlays, attachments, meetings, toast } = useServices();
  const meeting = useApp((state) => state.meetingUi);
  const [tools, setTools] = useState<Tools>({ tool: 'pen', color: '#3b82f6', width: '4' });
  const [isSending, setSending] = useState(false);

  // While the group has a meeting, its whiteboard keeps the strokes, even if the user closes the whiteboard.
  const isKept = meeting !== null && sameDid(meeting.groupId, chatId);
  async function leave() {
    const [title, text, confirmLabel] = [t('whiteboard.closeTitle'), t('whiteboard.closeText'), t('common.close')];
    if (hasDrawing && isKept) toast(t('whiteboard.keptToast'));
    if (!hasDrawing || isKept || (await overlays.confirm({ title, text, confirmLabel, danger: true }))) close();
  }
  useEscape(leave, hasDrawing);

  async function clear(title = t('whiteboard.clear')) {
    const [text, confirmLabel] = [t('whiteboard.confirmClear'), t('whiteboard.clear')];
    if (await overlays.confirm({ title, text, confirmLabel, danger: true })) engine.clearCanvas();
  }

  async function send() {
    setSending(true);
    try {
      const picture = await renderToPng(engine.getElements(), sharedNow());
      // If the drawing cannot be sent, the user has been told why, and the whiteboard stays open.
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
        {meeting && <MeetingMuteButton muted={meeting.muted} onToggle={meetings.toggleMute} />}
        <IconButton label={t('common.close')} onClick={leave}>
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
