import { OfflineBanner } from '../OfflineBanner';
import { PrivacyShield } from '../PrivacyShield';

/** Drawn above every screen while the user is signed in. */
export const Above = () => (
  <>
    <OfflineBanner />
    <PrivacyShield />
  </>
);
