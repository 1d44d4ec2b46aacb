import { letDraw } from './letDraw';

/** As many as take some 20 ms. */
const MESSAGES_AT_ONCE = 5_000;

type Threads = Readonly<Record<string, readonly unknown[]>>;

async function* threadPieces(conversations: Threads): AsyncGenerator<string> {
  let piece = '';
  let written = 0;
  for (const [i, [did, messages]] of Object.entries(conversations).entries()) {
    piece += `${i ? ',' : ''}${JSON.stringify(did)}:${JSON.stringify(messages)}`;
    written += messages.length;
    if (written < MESSAGES_AT_ONCE) continue;
    yield piece;
    await letDraw();
    piece = '';
    written = 0;
  }
  yield piece;
}

/** The JSON text of a payload in pieces, some threads in each: all at once, a long history would halt the page. */
export async function* historyPieces(payload: { conversations: Threads }): AsyncGenerator<string> {
  let before = '{';
  for (const [name, value] of Object.entries(payload)) {
    if (value === undefined) continue;
    yield `${before}${JSON.stringify(name)}:`;
    before = ',';
    if (value !== payload.conversations) yield JSON.stringify(value);
    else {
      yield '{';
      yield* threadPieces(payload.conversations);
      yield '}';
    }
  }
  yield '}';
}

export async function historyJson(payload: { conversations: Threads }): Promise<string> {
  const pieces: string[] = [];
  for await (const piece of historyPieces(payload)) pieces.push(piece);
  return pieces.join('');
}
