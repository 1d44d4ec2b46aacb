/** Below this it is the browser's own bars that come and go. */
const LEAST_KEYBOARD_PX = 100;

type Page = Pick<Window, 'innerHeight' | 'visualViewport' | 'document'>;

/**
 * iPhones lay the keyboard over the page and push the page up, so that its top is lost. This tells the styles which
 * part of the page is seen, and the frame fills just that. Where the page shrinks by itself, nothing is set.
 */
export function followKeyboard(page: Page = window): () => void {
  const seen = page.visualViewport;
  if (!seen) return () => {};
  const { style } = page.document.documentElement;
  const clear = () => {
    style.removeProperty('--seen-top');
    style.removeProperty('--seen-bottom');
  };
  function follow() {
    const covered = page.innerHeight - seen!.height;
    // A magnified page is covered, too, but by nothing.
    if (covered < LEAST_KEYBOARD_PX || seen!.scale > 1.01) return clear();
    style.setProperty('--seen-top', `${seen!.offsetTop}px`);
    style.setProperty('--seen-bottom', `${covered - seen!.offsetTop}px`);
  }
  seen.addEventListener('resize', follow);
  seen.addEventListener('scroll', follow);
  return () => {
    seen.removeEventListener('resize', follow);
    seen.removeEventListener('scroll', follow);
    clear();
  };
}
