import type { ComponentType } from 'react';
import { useServices } from '../../foundation/app';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { systemMessageText } from '../../messaging/wording/systemMessageText';
import { messageContent } from '../../protocol/messageContent';
import type { BodyProps } from '../cards/bodyProps';
import { bodyRenderers } from '../cards/bodyRenderers';
import { MediaBubble } from '../media/MediaBubble';
import styles from './MessageBody.module.css';
import { Quote } from './Quote';
import { TextBubble } from './TextBubble';
import { useThreadScene } from './threadScene';

/** The content of a message bubble. `query` is the text that the user searches for, which is highlighted. */
export function MessageBody({ message, query }: { message: ChatMessage; query: string }) {
  const t = useT();
  const { features } = useServices();
  const { did, contact, contacts, me } = useThreadScene();
  const content = messageContent(message);
  const reader = { isGroup: contact.isGroup, contacts, me };
  if (content.control) return <span className={styles.text}>{systemMessageText(message, reader)}</span>;

  const media = content.media ?? content.pendingMedia;
  const special = content.card;
  const Renderer =
    special && ({ ...bodyRenderers, ...features.bodies }[special.type] as ComponentType<BodyProps> | undefined);
  return (
    <>
      {content.forward && (
        <span className={styles.forward}>
          {t('bubble.forwardFrom', { name: formatDisplayName(content.forward.senderName) })}
        </span>
      )}
      {content.reply && <Quote reply={content.reply} answer={message} />}
      {media ? (
        <MediaBubble did={did} media={media} message={message} />
      ) : special && Renderer ? (
        <Renderer body={special} message={message} />
      ) : (
        <TextBubble text={special ? messagePreviewText(message, reader) : content.body} query={query} />
      )}
    </>
  );
}
