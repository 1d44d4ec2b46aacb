import type { Page } from 'playwright';
import type { ChatMessage } from '../../src/foundation/records';
import { decodeEnvelope } from '../../src/protocol/messageEnvelope';
import { appIn } from '../appInPage';

/** What the user has written, to anybody. */
const writtenBy = async (page: Page, did: string): Promise<ChatMessage[]> =>
  (await appIn(page)).evaluate(
    ({ store }, did) =>
      Object.values(store.get().conversations).flatMap((rows) =>
        rows.filter(({ isSystem, recalled, senderDid }) => senderDid === did && !isSystem && !recalled),
      ),
    did,
  );

const textsOf = (rows: readonly ChatMessage[]) => rows.map(({ text }) => decodeEnvelope(text).body).sort();

/** The same words may have been written more than once. */
function without(texts: readonly string[], others: readonly string[]): string[] {
  const left = [...others];
  return texts.filter((text) => {
    const at = left.indexOf(text);
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

/** Where the friend has something that is not said to be sent, or lacks what is. What still waits may yet leave. */
export async function untrueRows(page: Page, friend: Page): Promise<string[]> {
  const me = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
  const [here, there] = await Promise.all([writtenBy(page, me), writtenBy(friend, me)]);
  const waiting = here.filter(({ status }) => status === 'sending').map(({ text }) => `still waits: ${text}`);
  const [sent, arrived] = [textsOf(here.filter(({ status }) => status !== 'failed')), textsOf(there)];
  const lacks = without(sent, arrived).map((text) => `has not arrived: ${text}`);
  const tooMuch = without(arrived, sent).map((text) => `has arrived all the same: ${text}`);
  return [...waiting, ...lacks, ...tooMuch];
}
