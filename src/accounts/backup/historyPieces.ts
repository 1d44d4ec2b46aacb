import type { ChatMessage } from '../../foundation/records';
import { toStoredThread } from '../../messaging/stored/storedConversations';
import { letDraw } from './letDraw';
import { blobOf, encodeUtf8 } from './pieces';

type Threads = Readonly<Record<string, readonly ChatMessage[]>>;

async function* threadPieces(conversations: Threads): AsyncGenerator<string> {
  let before = '{';
  for (const [did, messages] of Object.entries(conversations)) {
    await letDraw();
    yield `${before}${JSON.stringify(did)}:${JSON.stringify(toStoredThread(messages))}`;
    before = ',';
  }
  yield before === '{' ? '{}' : '}';
}

/** Yields the JSON text of a history, one conversation at a time. A long history as a single text would block the page. */
export async function* historyPieces(payload: { conversations: Threads }): AsyncGenerator<string> {
  let before = '{';
  for (const [name, value] of Object.entries(payload)) {
    if (value === undefined) continue;
    yield `${before}${JSON.stringify(name)}:`;
    before = ',';
    if (value === payload.conversations) yield* threadPieces(payload.conversations);
    else yield JSON.stringify(value);
  }
  yield '}';
}

/** The JSON text of a history as a Blob, which browsers keep outside the page's memory. */
export const historyFile = (payload: { conversations: Threads }): Promise<Blob> =>
  blobOf(encodeUtf8(historyPieces(payload)));
