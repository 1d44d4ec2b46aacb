/** Whether anybody has used the app on this device before. Only new users see the welcome screen. */
import type { Services } from '../foundation/app';
import { ProfileStore } from '../messaging/stored/profileStore';
import { isAppLockEnabled } from '../vault/appLock';
import { PaymentPin } from '../vault/paymentPin';

export const hasAccountTrace = ({ accountVault }: Pick<Services, 'accountVault'>): boolean =>
  accountVault.hasVault() || Boolean(ProfileStore.load().nickname) || isAppLockEnabled() || PaymentPin.hasPaymentPin();
