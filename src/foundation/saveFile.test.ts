/*
 * Runs safeFileName over hostile and ordinary names; '..' loses both dots, which leaves nothing,
 * so the fallback 'attachment' takes its place.
 */
import { expect, test } from 'vitest';
import { safeFileName } from './saveFile';

test('file names from other people lose their path, leading dots and marks that reverse the text', () => {
  const names = ['../../.bashrc', 'C:\\notes.txt', 'photo\u202Egpj.exe', 'a<b>?.txt', '..', 'Ferien \u65e5.jpg'];
  expect(names.map(safeFileName)).toEqual([
    'bashrc',
    'notes.txt',
    'photogpj.exe',
    'a_b__.txt',
    'attachment',
    'Ferien \u65e5.jpg',
  ]);
});
