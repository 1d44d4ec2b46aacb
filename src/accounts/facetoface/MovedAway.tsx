import { useSyncExternalStore } from 'react';
import { useServices } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../../ui';
import { holdWhatWaits } from './leaving';

/** On the device that the account has left, for as long as it stays signed in there. */
export function MovedAway() {
  const t = useT();
  const services = useServices();
  const stage = useSyncExternalStore(departure.subscribe, departure.get);
  if (stage !== 'left') return null;
  const stayHere = () => void holdWhatWaits(services).then(departure.reset);
  return (
    <Banner title={t('sendErr.accountMoved')} action={{ label: t('quorSync.stayHere'), onPress: stayHere }}>
      {t('quorSync.leftText')}
    </Banner>
  );
}
