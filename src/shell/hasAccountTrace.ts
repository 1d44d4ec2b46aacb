/** Whether anybody has used the app on this device: only somebody new is welcomed. */
import { isAppLockEnabled } from '../crypto/vault/appLock';
import { PaymentPin } from '../crypto/vault/paymentPin';
import type { Services } from '../foundation/app';
import { ProfileStore } from '../messaging/profileStore';

export const hasAccountTrace = ({ accountVault }: Pick<Services, 'accountVault'>): boolean =>
  accountVault.hasVault() || Boolean(ProfileStore.load().nickname) || isAppLockEnabled() || PaymentPin.hasPaymentPin();
