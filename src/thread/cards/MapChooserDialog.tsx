/*
 * Draws a bottom sheet with the maps that can show one place. A map with an app link becomes a
 * button, and a map without one becomes a plain link to its website, which also closes the sheet.
 * The button leaves the sheet open, because the hook behind it waits to see whether the user
 * leaves the page. If that does not happen in time, the hook hands the map back as missing, and
 * the list gets a link to that map's website above it.
 */
import { ChevronRight, ExternalLink, Map as MapIcon, MapPin, Navigation } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, useCloseLayer } from '../../ui';
import styles from './MapChooserDialog.module.css';
import { coordinatesOf, type MapLink, mapLinks, type Place, placeName } from './mapLinks';

/** Lets the user choose the map app that opens a shared location. */
export function MapChooserDialog({ place, onClose }: { place: Place; onClose(): void }) {
  const t = useT();
  // A place without a name shows its coordinates as the second line instead.
  return (
    <BottomSheet title={t('maps.title')} second={placeName(place) || coordinatesOf(place)} flush onClose={onClose}>
      <Maps place={place} />
    </BottomSheet>
  );
}

function Maps({ place }: { place: Place }) {
  const t = useT();
  const { missing, open } = useMapApp();
  return (
    <>
      {missing && (
        <div className={styles.missing} role="status">
          <WebLink href={missing.web}>
            {t('maps.notOpened', { name: t(missing.name) })} <ExternalLink size={14} aria-hidden="true" />
          </WebLink>
        </div>
      )}
      <ul className={styles.maps}>
        {mapLinks(place, t('maps.place'), navigator).map((map) => (
          <li key={map.id}>
            {map.app ? (
              <button type="button" className={styles.map} onClick={() => open(map)}>
                <Label map={map} />
              </button>
            ) : (
              <WebLink href={map.web}>
                <Label map={map} />
              </WebLink>
            )}
          </li>
        ))}
      </ul>
    </>
  );
}

function Label({ map: { id, name, hint } }: { map: MapLink }) {
  const t = useT();
  // The cast lets any id be looked up. Ids other than the two listed give undefined and fall back
  // to the navigation arrow.
  const Icon = { web: MapIcon, apple: MapPin }[id as string] ?? Navigation;
  return (
    <>
      <Icon size={22} className={styles.icon} aria-hidden="true" />
      <span className={styles.text}>
        <strong>{t(name)}</strong>
        <span>{t(hint)}</span>
      </span>
      <ChevronRight size={18} aria-hidden="true" />
    </>
  );
}

/** Opens a map website in a new tab. The website does not learn from which page the user comes. */
function WebLink({ href, children }: { href: string; children: ReactNode }) {
  // The click handler does not prevent the default action, so the browser still follows the link
  // while the sheet closes.
  const close = useCloseLayer();
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      referrerPolicy="no-referrer"
      className={styles.map}
      onClick={close}
    >
      {children}
    </a>
  );
}

/**
 * A shorter wait would report slow apps as missing, and a longer one would delay the website link.
 */
const MAP_APP_OPEN_TIMEOUT_MS = 1_200;

/**
 * Tries to open a map app. Browsers do not say whether that app is installed. So if this page is still visible a moment after the app's
 * link was opened, the app counts as `missing`.
 */
function useMapApp() {
  const [missing, setMissing] = useState<MapLink | null>(null);
  // Belongs to the latest attempt only. It is a ref because changing it need not redraw anything.
  const waiting = useRef<AbortController>(null);
  // Closing the sheet ends the attempt, so its timer cannot set state afterwards.
  useEffect(() => () => waiting.current?.abort(), []);

  function open(map: MapLink) {
    Haptics.light();
    // A new choice clears the old notice and ends the earlier attempt. Otherwise the first map's
    // timer could still report it as missing after the user has picked another.
    setMissing(null);
    waiting.current?.abort();
    const attempt = new AbortController();
    const { signal } = attempt;
    waiting.current = attempt;
    const timer = setTimeout(() => {
      attempt.abort();
      setMissing(map);
    }, MAP_APP_OPEN_TIMEOUT_MS);
    // Aborting is the single way to end an attempt: it stops the timer here and removes the three
    // listeners below, which share the signal.
    signal.addEventListener('abort', () => clearTimeout(timer));
    const leave = () => attempt.abort();
    addEventListener('blur', leave, { signal });
    addEventListener('pagehide', leave, { signal });
    document.addEventListener('visibilitychange', leave, { signal });

    // The listeners are in place before the click, so a quick departure is not missed. The link
    // works without being added to the document.
    const link = document.createElement('a');
    Object.assign(link, { href: map.app, rel: 'noopener noreferrer', referrerPolicy: 'no-referrer' });
    link.click();
  }

  return { missing, open };
}
