import { letDraw } from './letDraw';

/** As many as take some 20 ms. */
const MESSAGES_AT_ONCE = 5_000;

/** The JSON text of a payload, some threads at a time: all at once, a long history would halt the page. */
export async function historyJson(payload: { conversations: Readonly<Record<string, readonly unknown[]>> }) {
  const threads: string[] = [];
  let written = 0;
  for (const [did, messages] of Object.entries(payload.conversations)) {
    threads.push(`${JSON.stringify(did)}:${JSON.stringify(messages)}`);
    written += messages.length;
    if (written < MESSAGES_AT_ONCE) continue;
    written = 0;
    await letDraw();
  }
  const members = Object.entries(payload).flatMap(([name, value]) => {
    const json = name === 'conversations' ? `{${threads.join()}}` : JSON.stringify(value);
    return json === undefined ? [] : [`${JSON.stringify(name)}:${json}`];
  });
  return `{${members.join()}}`;
}
