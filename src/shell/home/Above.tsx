import { OfflineBanner } from '../OfflineBanner';
import { PrivacyShield } from '../PrivacyShield';

/**
 * The banner that says that the app is offline, and the cover that hides the app while the user is elsewhere. Both are drawn above every
 * screen while the user is signed in.
 */
export const Above = () => (
  <>
    <OfflineBanner />
    <PrivacyShield />
  </>
);
