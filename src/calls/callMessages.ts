/** Writes the messages about calls into the conversation, such as "Missed call". */
import { readLocalJson, removeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import type { Services, Store } from '../foundation/app';
import { readDid, readFields, readText, readTime } from '../foundation/readers';
import type { Did, MessageId } from '../foundation/records';
import { placeMessages } from '../messaging/placeMessages';
import { systemRow } from '../messaging/systemRow';
import { type CallLog, encodeCallLogControl } from '../protocol/controls/localNotices';

export const LAST_CALL_MESSAGE_KEY: LocalKey = 'halvex_last_call_row_v1';

export type CallMessagesDeps = {
  store: Store;
  services: { stateSaver: Pick<Services['stateSaver'], 'onSaved'> };
  nextMessageId(): MessageId;
};

export function createCallMessages({ store, services, nextMessageId }: CallMessagesDeps) {
  const place = (peerDid: Did, id: MessageId, text: string) =>
    store.set('conversations', (all) => placeMessages(all, peerDid, [systemRow(peerDid, id, text)]));
  const lastRow = () => readFields(readLocalJson(LAST_CALL_MESSAGE_KEY)) ?? {};
  /** Deletes the separate copy of a message about a call once its conversation is saved, unless a newer message has replaced the copy. */
  const forgetOnceSaved = (id: MessageId) =>
    services.stateSaver.onSaved(() => lastRow().id === id && removeLocal(LAST_CALL_MESSAGE_KEY));

  return {
    say: (peerDid: Did, text: string): void => place(peerDid, nextMessageId(), text),

    log(peerDid: Did, record: CallLog): void {
      const [id, text] = [nextMessageId(), encodeCallLogControl(record)];
      // Also stores the message about the call separately, because a closing page has no time to save the whole conversation.
      writeLocalJson(LAST_CALL_MESSAGE_KEY, { peerDid, id, text });
      place(peerDid, id, text);
      forgetOnceSaved(id);
    },

    /**
     * Shows the last message about a call if the page of that call was closed before saving it. Called after start-up, and in each other
     * open tab when such a message is written.
     */
    showLastCallMessage(): void {
      const { peerDid, id, text } = lastRow();
      const [did, at, log] = [readDid(peerDid), readTime(id), readText(text)];
      if (!did || !at || !log) return;
      place(did, at, log);
      forgetOnceSaved(at);
    },
  };
}
