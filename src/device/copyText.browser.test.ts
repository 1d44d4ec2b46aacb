import { afterEach, expect, test, vi } from 'vitest';
import { copyText, readClipboardText } from './copyText';

afterEach(() => vi.restoreAllMocks());

const refuse = async () => {
  throw new DOMException('no', 'NotAllowedError');
};

/** Replaces `document.execCommand('copy')`, and records the texts that it is asked to copy. */
function watchCopyCommand(succeeds: boolean) {
  const copied: string[] = [];
  vi.spyOn(document, 'execCommand').mockImplementation(() => {
    copied.push((document.activeElement as HTMLTextAreaElement).value);
    return succeeds;
  });
  return copied;
}

test('text is copied by the clipboard API, or by `document.execCommand` if the browser refuses the API', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  const commanded = watchCopyCommand(true);
  await copyText('one');
  expect([write.mock.calls, commanded]).toEqual([[['one']], []]);

  write.mockImplementation(refuse);
  const button = document.body.appendChild(document.createElement('button'));
  button.focus();
  await copyText('two');
  expect(commanded).toEqual(['two']);
  expect(document.activeElement).toBe(button);
  expect(document.querySelector('textarea')).toBeNull();
  button.remove();
});

test('copying fails with an error if there is no text, or if the browser refuses every way to copy', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(refuse);
  const commanded = watchCopyCommand(false);
  await expect(copyText('')).rejects.toThrow('empty');
  expect(commanded).toEqual([]);
  await expect(copyText('x')).rejects.toThrow('copy_failed');
  vi.spyOn(navigator.clipboard, 'readText').mockImplementation(refuse);
  expect(await readClipboardText()).toBeNull();
});
