import { type ReactNode, useEffect, useLayoutEffect, useMemo, useState, useSyncExternalStore } from 'react';
import './base.css';
import { goAboveLayers } from './AboveLayers';
import { waitForBack } from './backButton';
import { markFailedStyles } from './failedStyles';
import { followPresses } from './followPresses';
import { followViewport } from './followViewport';
import { followLastPress } from './lastPress';
import { lazyScreen } from './lazyScreen';
import styles from './OverlayRoot.module.css';
import type { Overlays } from './overlays';
import { useEscape } from './useEscape';
import { OverlayContext } from './useOverlayContext';

export type OverlayRootProps = {
  overlays: Overlays;
  /** The lock screen, while the app is locked; otherwise nothing. While there is a lock screen, nothing below it can be used. */
  lock?: ReactNode;
  /**
   * What is shown above everything else, even the lock screen: the notice that the app is offline, toasts, and the privacy shield, which
   * covers the app while the user is in another app or window.
   */
  above?: ReactNode;
  children: ReactNode;
};

/** Shows the dialogs for the questions that services ask the user by `confirm` and `prompt`. */
export const QuestionHost = lazyScreen(() => import('./QuestionHost').then((module) => module.QuestionHost));

function Questions({ questions }: { questions: Overlays['questions'] }) {
  const hasAny = useSyncExternalStore(questions.subscribe, () => questions.get().length > 0);
  // Escape answers an open question with no, even if its dialog has not loaded yet.
  useEscape(() => {
    const question = questions.get().at(-1);
    if (!question) return;
    question.answer(null);
    questions.remove(question.id);
  }, hasAny);
  return hasAny && <QuestionHost questions={questions} />;
}

/** The outermost element of the app. It contains one column with the screens, and above them all sheets, dialogs and other layers. */
export function OverlayRoot({ overlays, lock, above, children }: OverlayRootProps) {
  const { layers } = overlays;
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const [aboveLayers, setAboveLayers] = useState<HTMLElement | null>(null);
  const locked = Boolean(lock);
  const value = useMemo(() => ({ layers, container, aboveLayers, locked }), [layers, container, aboveLayers, locked]);

  useEffect(() => {
    function onKeyDown(event: KeyboardEvent) {
      if (event.key === 'F6' && aboveLayers && !locked && goAboveLayers(aboveLayers)) event.preventDefault();
      // While the user composes Chinese text, the Escape key belongs to the input method. In Safari, only the key code 229 shows this.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || event.keyCode === 229) return;
      if (layers.closeTop()) event.preventDefault();
    }
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [layers, aboveLayers, locked]);

  useEffect(() => waitForBack(layers), [layers]);
  // Run these functions before the browser first draws the page, because the app needs its right height from the beginning, and no press
  // may be missed.
  useLayoutEffect(() => followViewport(), []);
  useLayoutEffect(() => followPresses(), []);
  useLayoutEffect(() => followLastPress(), []);
  useEffect(() => markFailedStyles(), []);

  // When the lock screen is drawn, it takes the focus. So remember first which element has the focus, to give it back after unlocking.
  const before = useMemo(() => (locked ? document.activeElement : null), [locked]);
  useLayoutEffect(() => {
    if (!locked) return;
    const layer = layers.lock();
    return () => {
      layer.leave();
      if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
    };
  }, [layers, locked, before]);

  return (
    <OverlayContext value={value}>
      <div className={styles.frame}>
        <div className={styles.below} inert={locked}>
          {children}
          <div ref={setContainer} />
          <Questions questions={overlays.questions} />
          {/* A modal layer hides all other elements from screen readers, except live regions. So that screen readers still find this element, it is a live region, although it announces nothing. */}
          <div ref={setAboveLayers} className={styles.aboveLayers} aria-live="off" />
        </div>
        {locked && <div className={styles.lock}>{lock}</div>}
        {above}
      </div>
    </OverlayContext>
  );
}
