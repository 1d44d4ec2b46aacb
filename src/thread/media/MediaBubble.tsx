import { useState } from 'react';
import { useApp, useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { isConnected } from '../../messaging/session';
import { type AnyMedia, mediaKind } from '../../protocol/media';
import { useMedia } from '../../ui';
import { FileCard } from './FileCard';
import { PictureBubble } from './PictureBubble';
import type { MediaOfMessage } from './PictureViewer';
import { VoiceBubble } from './VoiceBubble';

/** An attachment in a message: a picture, a voice note, or any other file. */
export function MediaBubble({ did, media, message }: MediaOfMessage) {
  const note = useSendingNote(media, message);
  const view = useMedia(media);
  // Whether the browser has failed to show or play the attachment, because it does not know the format. The attachment is then offered as a
  // file, because another app may be able to open it.
  const [isForeign, setForeign] = useState(false);
  const kind = view.status === 'file' || isForeign ? 'file' : mediaKind(media);
  if (kind === 'file') return <FileCard media={media} note={note} />;
  const shown = { media, note, view, onForeign: () => setForeign(true) };
  return kind === 'picture' ? <PictureBubble did={did} message={message} {...shown} /> : <VoiceBubble {...shown} />;
}

function useSendingNote(media: AnyMedia, { id, status }: ChatMessage): string | null {
  const t = useT();
  const services = useServices();
  const percent = useApp((state) => state.uploadPercent[id]);
  const isReady = useApp((state) => isConnected(state, services.session));
  if (media.type === 'media_v1') return null;
  // The message already says that it could not be sent, and has a button to send it again. So this only adds the reason.
  if (media.state === 'failed' || status === 'failed') return media.error ?? null;
  return [t(isReady && percent !== undefined ? 'media.uploading' : 'media.queued'), percent && `${percent}%`]
    .filter(Boolean)
    .join(' ');
}
