import { letDraw } from './letDraw';

const PIECE = 900_000;

/**
 * Packs texts of tens of megabytes and of one byte per character, such as sealed ones: all at once, they would halt the
 * page.
 */
export async function textBlob(text: string): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; at += PIECE) {
    await letDraw();
    pieces.push(new Blob([text.slice(at, at + PIECE)]));
  }
  return new Blob(pieces);
}
