import type { Store } from '../foundation/app';
import { updateMessages } from '../messaging/conversations';
import { noticePayload } from '../protocol/groups/groupPayloads';
import { parsePayload } from '../protocol/groups/parseGroupPayload';
import type { Committed } from './groupServices';

/**
 * When a group's announcement is replaced or removed, deletes the text of the old announcement from the conversation. The chat then only
 * says that there was an announcement.
 */
export function emptyFormerNotices(store: Store, { groupId, change, at }: Committed): void {
  if (change.kind !== 'notice') return;
  store.set('conversations', (all) =>
    updateMessages(all, groupId, (messages) => {
      const emptied = messages.map((message) => {
        const former = message.isSystem ? parsePayload(message.text) : null;
        if (former?.kind !== 'group_notice' || [change.text, '', '…'].includes(former.notice)) return message;
        const { byDid, byName, updatedAt } = former;
        // Backups and other tabs see by `editedAt` that this message has changed.
        return { ...message, text: noticePayload(groupId, '…', byDid, byName, updatedAt), editedAt: at };
      });
      return emptied.some((message, i) => message !== messages[i]) ? emptied : messages;
    }),
  );
}
