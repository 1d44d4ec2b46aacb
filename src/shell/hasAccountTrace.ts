/** Whether anybody has used the app on this device: only somebody new is welcomed. */
import type { Services } from '../foundation/app';
import { ProfileStore } from '../messaging/stored/profileStore';
import { isAppLockEnabled } from '../vault/appLock';
import { PaymentPin } from '../vault/paymentPin';

export const hasAccountTrace = ({ accountVault }: Pick<Services, 'accountVault'>): boolean =>
  accountVault.hasVault() || Boolean(ProfileStore.load().nickname) || isAppLockEnabled() || PaymentPin.hasPaymentPin();
