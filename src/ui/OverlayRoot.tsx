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
  /** The lock screen; missing while the app is not locked. Nothing below the lock screen can be used. */
  lock?: ReactNode;
  /** What is shown above the lock screen: the offline strip, toasts and the privacy shield. */
  above?: ReactNode;
  children: ReactNode;
};

/** Shows the questions that services ask by `confirm` and `prompt`. */
export const QuestionHost = lazyScreen(() => import('./QuestionHost').then((module) => module.QuestionHost));

function Questions({ questions }: { questions: Overlays['questions'] }) {
  const hasAny = useSyncExternalStore(questions.subscribe, () => questions.get().length > 0);
  // Escape answers the question even before its dialog has loaded.
  useEscape(() => {
    const question = questions.get().at(-1);
    if (!question) return;
    question.answer(null);
    questions.remove(question.id);
  }, hasAny);
  return hasAny && <QuestionHost questions={questions} />;
}

/** The frame of the app: one column with the screens, and above them everything that opens. */
export function OverlayRoot({ overlays, lock, above, children }: OverlayRootProps) {
  const { layers } = overlays;
  const [container, setContainer] = useState<HTMLElement | null>(null);
  const [aboveLayers, setAboveLayers] = useState<HTMLElement | null>(null);
  const locked = Boolean(lock);
  const value = useMemo(() => ({ layers, container, aboveLayers, locked }), [layers, container, aboveLayers, locked]);

  useEffect(() => {
    function onKeyDown(event: KeyboardEvent) {
      if (event.key === 'F6' && aboveLayers && !locked && goAboveLayers(aboveLayers)) event.preventDefault();
      // While the user composes Chinese text, Escape belongs to the input method. Safari reports this only by the key code 229.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || event.keyCode === 229) return;
      if (layers.closeTop()) event.preventDefault();
    }
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [layers, aboveLayers, locked]);

  useEffect(() => waitForBack(layers), [layers]);
  // These functions have to run before the page is painted for the first time.
  useLayoutEffect(() => followViewport(), []);
  useLayoutEffect(() => followPresses(), []);
  useLayoutEffect(() => followLastPress(), []);
  useEffect(() => markFailedStyles(), []);

  // Remember which element has the focus before the lock screen is drawn, because the lock screen takes the focus at once.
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
          {/* Modal layers hide all elements from screen readers, except live regions. So this element is a live region, although it announces nothing. */}
          <div ref={setAboveLayers} className={styles.aboveLayers} aria-live="off" />
        </div>
        {locked && <div className={styles.lock}>{lock}</div>}
        {above}
      </div>
    </OverlayContext>
  );
}
