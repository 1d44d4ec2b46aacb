/** Works on a long list in pieces, with a pause after each piece, so that other clients are served in between. */
export async function inPieces<T>(list: Iterable<T>, length: number, work: (piece: T[]) => Promise<unknown>) {
  const rest = [...list];
  while (rest.length) {
    await work(rest.splice(0, length));
    if (rest.length) await new Promise(setImmediate);
  }
}
