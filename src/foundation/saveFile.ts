/** Gives a file to the user: by the phone's own sheet, or as a download. */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { isNativeShell } from '../device/nativeBridge';
import { type Bytes, toBase64 } from './bytes';
import { ErrorForUser } from './ErrorForUser';

const MAX_NAME_LENGTH = 128;
/** The phone's shell takes a file only whole, as one text, and no browser has longer ones. */
const MOST_FOR_SHELL = 400_000_000;
/** Some browsers begin to read only after the user has chosen a place. */
const ADDRESS_KEPT_MS = 45_000;

/** Names come from other people: no path, nothing hidden, nothing that a disk refuses. */
export function safeFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!;
  const clean = last
    .replaceAll('\0', '')
    // They turn "exe.jpg" round.
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/^\.+/, '')
    .replace(/[\r\n<>:"|?*]/g, '_')
    .trim();
  return clean.slice(0, MAX_NAME_LENGTH) || 'attachment';
}

function download(file: File): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = file.name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), ADDRESS_KEPT_MS);
}

/** Only where it is the usual way: on a desktop a download is. */
const canShare = (file: File) =>
  matchMedia('(pointer: coarse)').matches && navigator.canShare?.({ files: [file] }) === true;

/** False when the user thought better of it. Fails, with a reason for them, where it could not be saved. */
export async function saveFile(name: string, type: string, content: Bytes | Blob): Promise<boolean> {
  const file = new File([content], safeFileName(name), { type });
  if (canShare(file)) {
    try {
      await navigator.share({ files: [file], title: file.name });
      return true;
    } catch (error) {
      if ((error as Error | null)?.name === 'AbortError') return false;
      // Too long after the tap, for example: there are other ways.
    }
  }
  if (isNativeShell()) {
    if (file.size > MOST_FOR_SHELL) throw new ErrorForUser('media.tooLargeToSave');
    const base64Data = toBase64(new Uint8Array(await file.arrayBuffer()));
    // Its web view stores no downloads: what the shell did not take is nowhere.
    if (!(await KeepAliveBridge.saveAndShareFile({ fileName: file.name, mime: type, base64Data })))
      throw new ErrorForUser('media.notSaved');
    return true;
  }
  download(file);
  return true;
}
