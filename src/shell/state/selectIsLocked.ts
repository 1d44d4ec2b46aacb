import type { AppState } from '../../foundation/app';

/**
 * Whether the lock screen covers the app. False while the app asks for the account's password, because that also opens the app lock.
 */
export const selectIsLocked = ({ appLocked, vaultUnlocked }: Readonly<AppState>): boolean => appLocked && vaultUnlocked;
