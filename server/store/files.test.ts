/*
 * Runs the same steps a gateway takes with stored files: write chunks, let `place` choose the
 * name, then find, list and remove. The first test goes through every method of `Files` in one
 * store, so its later expectations depend on the writes before them. The second runs the disk
 * storage in a process of its own, because the size limit must not apply to the test runner.
 */
import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { transformWithOxc } from 'vite';
import { expect, test } from 'vitest';
import { openFiles, temporaryFolder } from '../testing/runGateway';
import type { StoredFile } from './files';

const bytesOf = async (file: StoredFile | undefined) => {
  const chunks = [];
  for await (const chunk of file!.read()) chunks.push(chunk);
  return Buffer.concat(chunks);
};

test('a file appears under its name only when all of it is stored', async () => {
  const files = await openFiles();
  const large = randomBytes(2_500_000);
  // Views into `large`, not copies. With 70,001 bytes each there are 36 chunks, the last of 49,965
  // bytes, so chunk borders do not fall on round sizes.
  const cut = (size: number) =>
    Array.from({ length: Math.ceil(large.length / size) }, (_, i) => large.subarray(i * size, (i + 1) * size));
  expect(await files.write(cut(70_001), () => 'a/2')).toBe(true);
  // Stored after `a/2`, so that `list` has to sort. The view starts 7 bytes into its memory, which
  // shows that only the bytes of the view are stored.
  expect(await files.write([large.subarray(7)], () => 'a/1')).toBe(true);
  // `.` and `0` are the characters directly before and after `/`. `a.b/1` and `a0/empty` therefore
  // sort right next to the names in `a`, and `list('a')` must leave out both.
  expect(await files.write([Buffer.from('first')], () => 'a.b/1')).toBe(true);
  expect(await files.write([Buffer.from('second')], () => 'a.b/1')).toBe(true);
  expect(await files.write([], () => 'a0/empty')).toBe(true);

  expect(await files.write([large], () => undefined)).toBe(false);
  async function* breaksOff() {
    yield large;
    throw new Error('hung up');
  }
  await expect(files.write(breaksOff(), () => 'a/3')).rejects.toThrow('hung up');

  expect(await files.list('a')).toEqual(['1', '2']);
  expect((await bytesOf(await files.find('a/2'))).equals(large)).toBe(true);
  expect((await bytesOf(await files.find('a/1'))).equals(large.subarray(7))).toBe(true);
  expect(String(await bytesOf(await files.find('a.b/1')))).toBe('second');
  expect(await files.find('a0/empty')).toMatchObject({ size: 0 });

  await files.remove('a/1');
  // There never was an `a/9`: removing a missing file is not an error.
  await files.remove('a/9');
  expect([await files.find('a/1'), await files.list('a'), await files.list('b')]).toEqual([undefined, ['2'], []]);
});

test('if a file does not fit on the disk, no part of it stays there', async () => {
  const folder = temporaryFolder();
  // Plain Node runs the copy in the temporary folder, so its types are removed first. The import
  // of `./files` goes with them, as it only brings in a type.
  const { code } = await transformWithOxc(
    readFileSync(join(import.meta.dirname, 'diskFiles.ts'), 'utf8'),
    'diskFiles.ts',
  );
  writeFileSync(join(folder, 'diskFiles.mjs'), code);
  writeFileSync(
    join(folder, 'run.mjs'),
    `import { createDiskFiles } from './diskFiles.mjs';
     const files = createDiskFiles(${JSON.stringify(folder)});
     const problem = await files.write([Buffer.alloc(700_000)], () => 'a/1').catch(({ code }) => code);
     console.log(problem, await files.list('a'));`,
  );
  // `ulimit` lets the process write only about half of the file, as on a full disk.
  const { stdout } = await promisify(execFile)('sh', ['-c', `ulimit -f 600; "${process.execPath}" run.mjs`], {
    cwd: folder,
  });
  // The write must reject with the error of the system, and `a` must stay empty, since the rename
  // comes only after all bytes are written.
  expect(stdout).toBe('EFBIG []\n');
});
