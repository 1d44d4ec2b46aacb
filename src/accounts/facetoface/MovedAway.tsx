import { useSyncExternalStore } from 'react';
import { departure } from '../../foundation/departure';
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../../ui';

/** On the device that the account has left, for as long as it stays signed in there. */
export function MovedAway() {
  const t = useT();
  const stage = useSyncExternalStore(departure.subscribe, departure.get);
  if (stage !== 'left') return null;
  return (
    <Banner title={t('quorSync.leftTitle')} action={{ label: t('quorSync.stayHere'), onPress: departure.reset }}>
      {t('quorSync.leftText')}
    </Banner>
  );
}
