import type { ChatMessage } from '../../foundation/records';
import { toStoredThread } from '../../messaging/stored/storedConversations';
import { letDraw } from './letDraw';
import { blobOf, inUtf8 } from './pieces';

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

/** The JSON text of a payload in pieces, a thread in each: all at once, a long history would halt the page and fill its memory. */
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

/** The whole of it, outside the page. */
export const historyFile = (payload: { conversations: Threads }): Promise<Blob> =>
  blobOf(inUtf8(historyPieces(payload)));
