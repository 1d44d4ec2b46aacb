/*
 * Plays through a pairing of two phones on a single device. After a fixed wait, the search makes a
 * second beacon itself and derives the digits to compare from both beacons. The outer sheet holds
 * only a counter that restarts the search, while the found code lives inside the search.
 */
import { CircleCheck, Nfc } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Haptics } from '../../../device/haptics';
import { useServices, useStore } from '../../../foundation/app';
import { useT } from '../../../foundation/LocaleProvider';
import { Banner, BottomSheet, Button, SheetTitle, useCloseLayer } from '../../../ui';
import { useMyCard } from '../useMyCard';
import styles from './NearfieldPairSheet.module.css';
import { deriveSas, generateBeacon } from './proximityBeacon';

const SIMULATED_NEARBY_DEVICE_SEARCH_MS = 2_400;
/** The key of an invented device. No account has it. */
export const DEMO_DEVICE_PUBLIC_KEY = 'yeoc_fsct_dbpxal_bhlczfw_pvz_pyfjaq_sjmvzhagc';

/** A demonstration that finds no real device. It shows how two people who stand together will add each other. */
export function NearfieldPairSheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const [search, setSearch] = useState(0);
  // The counter is the key of Search. Going from 0 to 1 mounts a fresh one, which drops the old
  // digits and starts the wait again.
  return (
    <BottomSheet
      toRead
      title={<SheetTitle>{t('nearfield.title')}</SheetTitle>}
      second={t('nearfield.subtitle')}
      onClose={onClose}
    >
      <div className={styles.content}>
        <Banner tone="warning">{t('nearfield.demo')}</Banner>
        <Search key={search} onRetry={() => setSearch(search + 1)} />
      </div>
    </BottomSheet>
  );
}

function Search({ onRetry }: { onRetry(): void }) {
  const t = useT();
  const { did } = useMyCard();
  // Null means that the search is still running. The icon, the texts and the buttons all depend on
  // this one value.
  const [sasCode, setSasCode] = useState<string | null>(null);
  useEffect(() => {
    Haptics.light();
    // Each beacon carries a random nonce, so a retry usually shows other digits although both keys
    // stay the same.
    const own = generateBeacon(did);
    const timer = setTimeout(() => {
      // Both beacons are made on this device, so nothing is received from another phone.
      setSasCode(deriveSas(own, generateBeacon(DEMO_DEVICE_PUBLIC_KEY)).sasCode);
      Haptics.trigger('success');
    }, SIMULATED_NEARBY_DEVICE_SEARCH_MS);
    // Closing the sheet during the wait must cancel the timer. Otherwise the success haptic would
    // still fire afterwards.
    return () => clearTimeout(timer);
  }, [did]);

  return (
    <div className={styles.search} aria-live="polite">
      <div className={styles.radar} data-searching={!sasCode}>
        {sasCode ? <CircleCheck size={40} aria-hidden="true" /> : <Nfc size={40} aria-hidden="true" />}
      </div>
      {sasCode ? (
        <>
          <strong>{t('nearfield.matchedFound')}</strong>
          <p className={styles.code}>{sasCode}</p>
          <p>{t('nearfield.sasHint')}</p>
          <div className={styles.actions}>
            <Button onClick={onRetry}>{t('nearfield.retry')}</Button>
            <ConfirmButton />
          </div>
        </>
      ) : (
        <>
          <strong>{t('nearfield.searching')}</strong>
          <p>{t('nearfield.searchingHint')}</p>
        </>
      )}
    </div>
  );
}

function ConfirmButton() {
  const t = useT();
  const store = useStore();
  const { friendActions } = useServices();
  const close = useCloseLayer();
  function confirm() {
    Haptics.medium();
    close();
    // The user may have come here from the sheet for adding friends, so that one is taken out of
    // the open sheets too. Others stay open.
    store.set('openSheets', (open) => open.filter(({ name }) => name !== 'addFriend'));
    void friendActions.sendFriendRequest(DEMO_DEVICE_PUBLIC_KEY);
  }
  return (
    <Button variant="primary" onClick={confirm}>
      {t('nearfield.confirmPair')}
    </Button>
  );
}
