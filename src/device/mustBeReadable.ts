/**
 * Fails for a folder, and for a file that was moved away since it was chosen. Browsers may say of that one that it is empty, and of each
 * part of it: only whoever asks for the whole hears the truth.
 */
export async function mustBeReadable(file: Blob): Promise<void> {
  await (file.size ? file.slice(0, 1) : file).arrayBuffer();
}
