import { letDraw } from './letDraw';

const CHARACTERS_PER_BLOB_PART = 900_000;

/** Turns a text of tens of megabytes, such as an encrypted backup, into a Blob. Works in steps, because one step would block the page. */
export async function textBlob(text: string): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; at += CHARACTERS_PER_BLOB_PART) {
    await letDraw();
    pieces.push(new Blob([text.slice(at, at + CHARACTERS_PER_BLOB_PART)]));
  }
  return new Blob(pieces);
}
