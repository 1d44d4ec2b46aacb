/** What calls leave in a conversation. */
import { readLocalJson, removeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import type { Services, Store } from '../foundation/app';
import { readDid, readFields, readText, readTime } from '../foundation/readers';
import type { Did, MessageId } from '../foundation/records';
import { placeMessages } from '../messaging/placeMessages';
import { systemRow } from '../messaging/systemRow';
import { type CallLog, encodeCallLogControl } from '../protocol/controls/localNotices';

export const LAST_ROW_KEY: LocalKey = 'halvex_last_call_row_v1';

export type CallRowsDeps = {
  store: Store;
  services: { stateSaver: Pick<Services['stateSaver'], 'onSaved'> };
  nextMessageId(): MessageId;
};

export function createCallRows({ store, services, nextMessageId }: CallRowsDeps) {
  const place = (peerDid: Did, id: MessageId, text: string) =>
    store.set('conversations', (all) => placeMessages(all, peerDid, [systemRow(peerDid, id, text)]));
  const lastRow = () => readFields(readLocalJson(LAST_ROW_KEY)) ?? {};
  /** Once this row is saved, the last one may be another. */
  const forgetOnceSaved = (id: MessageId) =>
    services.stateSaver.onSaved(() => lastRow().id === id && removeLocal(LAST_ROW_KEY));

  return {
    say: (peerDid: Did, text: string): void => place(peerDid, nextMessageId(), text),

    log(peerDid: Did, record: CallLog): void {
      const [id, text] = [nextMessageId(), encodeCallLogControl(record)];
      // At once: a page that is being closed has no time to store the thread.
      writeLocalJson(LAST_ROW_KEY, { peerDid, id, text });
      place(peerDid, id, text);
      forgetOnceSaved(id);
    },

    /**
     * The row of a call that its page may not have outlived: once the threads are there, and in every other tab that is open when
     * such a row is written.
     */
    showLastRow(): void {
      const { peerDid, id, text } = lastRow();
      const [did, at, log] = [readDid(peerDid), readTime(id), readText(text)];
      if (!did || !at || !log) return;
      place(did, at, log);
      forgetOnceSaved(at);
    },
  };
}
