/** Texts of tens of megabytes become bytes and back a piece at a time: all at once, they would halt the page. */
import type { Bytes } from '../../foundation/bytes';
import { letDraw } from './letDraw';

/** Three bytes make four letters of base64, so that texts made of such pieces can be joined. */
const PIECE = 900_000;

/** For texts of one byte per character, such as sealed ones. `change` says what each piece becomes. */
export async function textBlob(text: string, change = (piece: string) => piece): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; at += PIECE) {
    await letDraw();
    pieces.push(new Blob([change(text.slice(at, at + PIECE))]));
  }
  return new Blob(pieces);
}

/** Null for bytes that are no UTF-8. */
export async function textOf(bytes: Bytes): Promise<string | null> {
  const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let text = '';
  try {
    for (let at = 0; at < bytes.length; at += PIECE) {
      await letDraw();
      text += decoder.decode(bytes.subarray(at, at + PIECE), { stream: true });
    }
    return text + decoder.decode();
  } catch {
    return null;
  }
}
