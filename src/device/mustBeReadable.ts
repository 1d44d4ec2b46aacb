/**
 * Throws if `file` is a folder, or was moved after the user chose it. Some browsers report a moved file as empty, and slices of it, too. So
 * an apparently empty file has to be read as a whole.
 */
export async function mustBeReadable(file: Blob): Promise<void> {
  await (file.size ? file.slice(0, 1) : file).arrayBuffer();
}
