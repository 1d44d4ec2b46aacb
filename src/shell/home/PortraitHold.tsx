import { RotateCcw } from 'lucide-react';
import { useEffect, useId, useState, useSyncExternalStore } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import styles from './PortraitHold.module.css';

const PHONE_MEDIA_QUERIES = ['(pointer: coarse)', '(max-width: 900px)'];

const isPageWide = () => matchMedia('(orientation: landscape)');
/** Some browsers lack `screen.orientation`, such as Safari before version 16.4. */
const screenSide = (): ScreenOrientation | undefined => screen.orientation;

/**
 * Whether the phone is held sideways. Both the screen and the page must be wider than high: above an open keyboard an upright page may
 * be wide, and a tablet held sideways may show the app in a narrow window. If the screen's orientation is unknown, the page's counts.
 */
const isSideways = () => screenSide()?.type.startsWith('landscape') !== false && isPageWide().matches;

function subscribe(onChange: () => void) {
  const sources = [screenSide(), isPageWide()];
  for (const source of sources) source?.addEventListener('change', onChange);
  return () => {
    for (const source of sources) source?.removeEventListener('change', onChange);
  };
}

/** Only installed apps may lock the orientation, and not on every phone. */
async function lockPortrait() {
  const side = screenSide() as (ScreenOrientation & { lock?(to: string): Promise<void> }) | undefined;
  await side?.lock?.('portrait-primary').catch(() => side.lock?.('portrait'));
}

/** Asks the user to turn the phone upright. Pictures and calls are drawn above this, so they can be watched sideways. */
export function PortraitHold() {
  const t = useT();
  const id = useId();
  const [isPhone] = useState(() => PHONE_MEDIA_QUERIES.every((query) => matchMedia(query).matches));
  const isHeldSideways = useSyncExternalStore(subscribe, isSideways);
  useEffect(() => {
    if (isPhone) lockPortrait().catch(() => undefined);
  }, [isPhone]);

  if (!isPhone || !isHeldSideways) return null;
  return (
    <div role="dialog" aria-live="polite" aria-labelledby={id} aria-describedby={`${id}-text`} className={styles.hold}>
      <RotateCcw size={40} aria-hidden="true" />
      <h2 id={id}>{t('shell.rotateTitle')}</h2>
      <p id={`${id}-text`}>{t('shell.rotateBody')}</p>
    </div>
  );
}
