/**
 * Throws if `file` is a folder, or was moved after the user chose it. Reading the first byte shows this. But some browsers report a moved
 * file as empty, and allow reading a part of it. So if the file seems to be empty, this reads all of it.
 */
export async function mustBeReadable(file: Blob): Promise<void> {
  await (file.size ? file.slice(0, 1) : file).arrayBuffer();
}
