import { useApp } from '../foundation/app';
import type { Did, MessageId } from '../foundation/records';
import { messagesOf } from '../messaging/conversations';
import { messagePreviewText } from '../messaging/messagePreviewText';

export type MessageListProps = {
  /** The open thread. Everything else about it comes from the store. */
  did: Did;
  /** Null outside selection mode. */
  selectedMsgIds: ReadonlySet<MessageId> | null;
  onToggleSelect(msgId: MessageId): void;
  /** Marked wherever it stands in a message. */
  searchQuery?: string;
  /** Puts "@name" into the composer. */
  onMentionPeer(name: string): void;
  /** Puts the text of a message that was unsent back into the composer. */
  onReEdit(text: string): void;
};

/** The messages of the open thread, newest at the bottom. */
export function MessageList({ did }: MessageListProps) {
  const messages = useApp((state) => messagesOf(state.conversations, did));
  const contacts = useApp((state) => state.contacts);
  const me = useApp((state) => state.myIdentity);
  return (
    <div style={{ flex: 1, minHeight: 0, overflowY: 'auto' }}>
      {messages.map((message) => (
        <p key={message.id} data-msg-id={message.id} style={{ textAlign: message.isSelf ? 'right' : 'left' }}>
          {messagePreviewText(message, { contacts, me })}
        </p>
      ))}
    </div>
  );
}
