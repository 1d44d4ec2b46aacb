import { useSyncExternalStore } from 'react';
import { useServices } from '../../foundation/app';
import { departure } from '../../foundation/departure';
import { useT } from '../../foundation/LocaleProvider';
import { Banner } from '../../ui';
import { holdBackWaitingMessages } from './leaving';

/** A banner on the old device after the account has moved away, while the account is still signed in there. */
export function MovedAway() {
  const t = useT();
  const services = useServices();
  const stage = useSyncExternalStore(departure.subscribe, departure.get);
  if (stage !== 'left') return null;
  const stayHere = () => void holdBackWaitingMessages(services).then(departure.reset);
  return (
    <Banner title={t('sendErr.accountMoved')} action={{ label: t('quorSync.stayHere'), onPress: stayHere }}>
      {t('quorSync.leftText')}
    </Banner>
  );
}
