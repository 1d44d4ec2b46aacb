import { letDraw } from './letDraw';

const CHARACTERS_CONVERTED_TO_BLOB_PER_STEP = 900_000;

/** Turns a text of tens of megabytes, such as an encrypted backup, into a Blob. Works in steps, because one step would block the page. */
export async function textBlob(text: string): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; at += CHARACTERS_CONVERTED_TO_BLOB_PER_STEP) {
    await letDraw();
    pieces.push(new Blob([text.slice(at, at + CHARACTERS_CONVERTED_TO_BLOB_PER_STEP)]));
  }
  return new Blob(pieces);
}
