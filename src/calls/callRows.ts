/** What calls leave in a conversation. */
import { readLocalJson, removeLocal, writeLocalJson } from '../device/localStore';
import type { LocalKey } from '../device/persistedNames';
import type { Services, Store } from '../foundation/app';
import { readFields, readText, readWhole } from '../foundation/readers';
import type { Did, MessageId } from '../foundation/records';
import { placeMessages } from '../messaging/placeMessages';
import { systemRow } from '../messaging/systemRow';
import { type CallLog, encodeCallLogControl } from '../protocol/controls/localNotices';

const LAST_ROW_KEY: LocalKey = 'halvex_last_call_row_v1';

export type CallRowsDeps = {
  store: Store;
  services: { stateSaver: Pick<Services['stateSaver'], 'onSaved'> };
  nextMessageId(): MessageId;
};

export function createCallRows({ store, services, nextMessageId }: CallRowsDeps) {
  const place = (peerDid: Did, id: MessageId, text: string) =>
    store.set('conversations', (all) => placeMessages(all, peerDid, [systemRow(peerDid, id, text)]));
  const forgetOnceSaved = () => services.stateSaver.onSaved(() => removeLocal(LAST_ROW_KEY));

  return {
    say: (peerDid: Did, text: string): void => place(peerDid, nextMessageId(), text),

    log(peerDid: Did, record: CallLog): void {
      const [id, text] = [nextMessageId(), encodeCallLogControl(record)];
      // At once: a page that is being closed has no time to store the thread.
      writeLocalJson(LAST_ROW_KEY, { peerDid, id, text });
      place(peerDid, id, text);
      forgetOnceSaved();
    },

    /** Once the threads are there: the row of a call that the last page did not outlive. */
    showLastRow(): void {
      const { peerDid, id, text } = readFields(readLocalJson(LAST_ROW_KEY)) ?? {};
      const [did, at, log] = [readText(peerDid), readWhole(id), readText(text)];
      if (did && at && log) place(did, at, log);
      forgetOnceSaved();
    },
  };
}
