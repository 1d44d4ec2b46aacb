/**
 * Throws if `file` cannot be read, because it is a folder or was moved after the user chose it. To find out, this reads the first byte. But
 * some browsers report a moved file as empty, and allow reading a part of it. So if the file seems to be empty, this tries to read the
 * whole file.
 */
export async function mustBeReadable(file: Blob): Promise<void> {
  await (file.size ? file.slice(0, 1) : file).arrayBuffer();
}
