import { OfflineBanner } from '../OfflineBanner';
import { PrivacyShield } from '../PrivacyShield';

/** What lies above every screen once somebody is signed in. */
export const Above = () => (
  <>
    <OfflineBanner />
    <PrivacyShield />
  </>
);
