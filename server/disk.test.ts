import { expect, test } from 'vitest';
import { explainFullDisk, freeBytesOf } from './disk';
import { temporaryFolder } from './testing/runGateway';

test('the free space on a disk is limited by its bytes and by its inodes', () => {
  const free = { bavail: 1_000, bsize: 4_096 };
  const cases: [what: string, stat: { files: number; ffree: number }, bytes: number][] = [
    ['inodes for more than its bytes', { files: 65_536, ffree: 60_000 }, 4_096_000],
    ['bytes for more than its inodes', { files: 65_536, ffree: 10 }, 163_840],
    ['no inodes left', { files: 65_536, ffree: 0 }, 0],
    ['a file system that counts no inodes', { files: 0, ffree: 0 }, 4_096_000],
  ];
  for (const [what, stat, bytes] of cases)
    expect(
      freeBytesOf('', () => ({ ...free, ...stat })),
      what,
    ).toBe(bytes);
});

test("the gateway's operator is told that the disk is full, even if the data folder could not be created", () => {
  const folder = `${temporaryFolder()}/not/there`;
  const explain = (code: string) => explainFullDisk(Object.assign(new Error(), { code }), folder);
  expect(explain('ENOSPC')).toMatch(/ is full: \d+ kB are left/);
  expect(explain('SQLITE_FULL')).toMatch(/ is full/);
  expect(explain('EACCES')).toBeUndefined();
});
