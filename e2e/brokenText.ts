/** Finds titles that are cut off, and words that are broken in two, though they would fit on a line. */
import type { Page } from 'playwright';

export const brokenText = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const MARGINS_PX = 32;
    const range = document.createRange();
    const found: string[] = [];
    const top = [...document.querySelectorAll('[role=dialog], [role=alertdialog]')].at(-1) ?? document.body;

    const isSeen = (element: Element) =>
      element.checkVisibility({ opacityProperty: true, visibilityProperty: true }) &&
      !element.closest('[inert], [aria-hidden=true], .visually-hidden');

    /** True if an element around the text cuts it off, and the user cannot scroll to the hidden part. */
    function isCut(text: Text): boolean {
      range.selectNodeContents(text);
      const { left, right } = range.getBoundingClientRect();
      for (let around = text.parentElement; around; around = around.parentElement) {
        const { overflowX, touchAction } = getComputedStyle(around);
        if (/auto|scroll/.test(overflowX) && /auto|manipulation|pan-(x|right)/.test(touchAction)) return false;
        const box = around.getBoundingClientRect();
        if (overflowX !== 'visible' && (right > box.right + 2 || left < box.left - 2)) return true;
      }
      return false;
    }

    /** Finds words that are broken across two lines, although they would fit on one. Web addresses and ids may break anywhere. */
    function brokenWords(text: Text): string[] {
      const words = [...text.data.matchAll(/\S+/g)].filter(([word]) =>
        /^\p{P}*\p{Script=Latin}{2,}\p{P}*$/u.test(word),
      );
      return words.flatMap(({ 0: word, index }) => {
        range.setStart(text, index);
        range.setEnd(text, index + word.length);
        const parts = [...range.getClientRects()];
        const isOnOneLine = parts.every((part) => Math.abs(part.top - parts[0]!.top) < part.height / 2);
        const width = parts.reduce((sum, part) => sum + part.width, 0);
        return isOnOneLine || width > innerWidth - MARGINS_PX ? [] : [word];
      });
    }

    const titled = new Set<Element>();
    const texts = document.createTreeWalker(top, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const text = texts.currentNode as Text;
      if (!text.data.trim() || !isSeen(text.parentElement!)) continue;
      found.push(...brokenWords(text).map((word) => `“${word}” is broken`));
      // Only titles are checked for being cut off. The title of a row or button is its first text.
      const owner = text.parentElement!.closest('h1, h2, h3, button, a, li');
      if (!owner || titled.has(owner)) continue;
      titled.add(owner);
      if (isCut(text)) found.push(`“${text.data}” is cut`);
    }
    return found;
  });
