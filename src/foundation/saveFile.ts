/** Saves a file for the user, by the phone's share sheet or as a download. */
import { KeepAliveBridge } from '../device/keepAliveBridge';
import { isNativeShell } from '../device/nativeBridge';
import { type Bytes, toBase64 } from './bytes';
import { ErrorForUser } from './ErrorForUser';

const MAX_NAME_LENGTH_OF_SAVED_FILE = 128;
/**
 * The largest file that the phone's app shell can save. It accepts a file only as one string, and browsers limit the length of strings.
 */
const MAX_BYTES_OF_FILE_SAVED_ON_PHONE = 400_000_000;
/** The URL of a download has to stay valid for a while, because some browsers read the file only after the user has chosen a folder. */
const DOWNLOAD_URL_LIFETIME_MS = 45_000;

/** Makes a file name from another person safe: without a path, leading dots, and characters that a disk refuses. */
export function safeFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1)!;
  const clean = last
    .replaceAll('\0', '')
    // Remove marks that reverse text, because they would make "gpj.exe" look like "exe.jpg".
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/^\.+/, '')
    .replace(/[\r\n<>:"|?*]/g, '_')
    .trim();
  return clean.slice(0, MAX_NAME_LENGTH_OF_SAVED_FILE) || 'attachment';
}

function download(file: File): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = file.name;
  link.click();
  setTimeout(() => URL.revokeObjectURL(link.href), DOWNLOAD_URL_LIFETIME_MS);
}

/** Whether to offer the file by the system's share sheet. Only on touch screens, because people expect a download on a desktop. */
const canShare = (file: File) =>
  matchMedia('(pointer: coarse)').matches && navigator.canShare?.({ files: [file] }) === true;

/** Saves a file. Resolves with false if the user cancels. Throws an error for the user if the file could not be saved. */
export async function saveFile(name: string, type: string, content: Bytes | Blob): Promise<boolean> {
  const file = new File([content], safeFileName(name), { type });
  if (canShare(file)) {
    try {
      await navigator.share({ files: [file], title: file.name });
      return true;
    } catch (error) {
      if ((error as Error | null)?.name === 'AbortError') return false;
      // Sharing may fail, for example because the tap was too long ago. Then the file is saved in another way.
    }
  }
  if (isNativeShell()) {
    if (file.size > MAX_BYTES_OF_FILE_SAVED_ON_PHONE) throw new ErrorForUser('media.tooLargeToSave');
    const base64Data = toBase64(new Uint8Array(await file.arrayBuffer()));
    // Inside of the phone's app shell, the browser cannot download files. So if the shell cannot save the file, there is no other way.
    if (!(await KeepAliveBridge.saveAndShareFile({ fileName: file.name, mime: type, base64Data })))
      throw new ErrorForUser('media.notSaved');
    return true;
  }
  download(file);
  return true;
}
