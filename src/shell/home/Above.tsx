import { OfflineBanner } from '../OfflineBanner';
import { PrivacyShield } from '../PrivacyShield';

/** The offline banner and the privacy shield. They are drawn above every screen while the user is signed in. */
export const Above = () => (
  <>
    <OfflineBanner />
    <PrivacyShield />
  </>
);
