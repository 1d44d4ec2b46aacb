import { RotateCcw } from 'lucide-react';
import { useEffect, useId, useState, useSyncExternalStore } from 'react';
import { useT } from '../../foundation/LocaleProvider';
import styles from './PortraitHold.module.css';

const PHONE = ['(pointer: coarse)', '(max-width: 900px)'];

const isPageWide = () => matchMedia('(orientation: landscape)');
/** Not every browser has one: Safari only since version 16.4. */
const screenSide = (): ScreenOrientation | undefined => screen.orientation;

/**
 * The page alone does not tell: above a keyboard it may be wider than high. Nor does the screen: a tablet that lies sideways may
 * show the app in a high window beside another one. Where the screen says nothing, the page has to do.
 */
const isSideways = () => screenSide()?.type.startsWith('landscape') !== false && isPageWide().matches;

function subscribe(onChange: () => void) {
  const sources = [screenSide(), isPageWide()];
  for (const source of sources) source?.addEventListener('change', onChange);
  return () => {
    for (const source of sources) source?.removeEventListener('change', onChange);
  };
}

/** Only installed apps may do it, and not on every phone. */
async function lockPortrait() {
  const side = screenSide() as (ScreenOrientation & { lock?(to: string): Promise<void> }) | undefined;
  await side?.lock?.('portrait-primary').catch(() => side.lock?.('portrait'));
}

/** Asks whoever holds the phone sideways to turn it upright. Pictures and calls lie above it. */
export function PortraitHold() {
  const t = useT();
  const id = useId();
  const [isPhone] = useState(() => PHONE.every((query) => matchMedia(query).matches));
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
