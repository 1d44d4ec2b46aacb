import type { Page } from 'playwright';
import type { ChatMessage } from '../../src/foundation/records';
import { decodeEnvelope } from '../../src/protocol/messageEnvelope';
import { appIn } from '../appInPage';

/** All messages by this person that the app in this page has, in any chat. */
const writtenBy = async (page: Page, did: string): Promise<ChatMessage[]> =>
  (await appIn(page)).evaluate(
    ({ store }, did) =>
      Object.values(store.get().conversations).flatMap((rows) =>
        rows.filter(({ isSystem, recalled, senderDid }) => senderDid === did && !isSystem && !recalled),
      ),
    did,
  );

const textsOf = (rows: readonly ChatMessage[]) => rows.map(({ text }) => decodeEnvelope(text).body).sort();

/**
 * Returns `texts` without those in `others`. Each entry of `others` removes only one equal text, because the same text may have been sent
 * more than once.
 */
function without(texts: readonly string[], others: readonly string[]): string[] {
  const left = [...others];
  return texts.filter((text) => {
    const at = left.indexOf(text);
    if (at >= 0) left.splice(at, 1);
    return at < 0;
  });
}

/**
 * Lists messages that the friend has although they show as failed, those that the friend lacks although they show as sent, and those that
 * still wait to be sent.
 */
export async function findWrongStatuses(page: Page, friend: Page): Promise<string[]> {
  const me = await (await appIn(page)).evaluate(({ store }) => store.get().myIdentity!.did);
  const [here, there] = await Promise.all([writtenBy(page, me), writtenBy(friend, me)]);
  const waiting = here.filter(({ status }) => status === 'sending').map(({ text }) => `still waits: ${text}`);
  const [sent, arrived] = [textsOf(here.filter(({ status }) => status !== 'failed')), textsOf(there)];
  const lacks = without(sent, arrived).map((text) => `has not arrived: ${text}`);
  const tooMuch = without(arrived, sent).map((text) => `has arrived all the same: ${text}`);
  return [...waiting, ...lacks, ...tooMuch];
}
