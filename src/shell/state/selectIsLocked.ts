import type { AppState } from '../../foundation/app';

/**
 * Whether the lock screen covers the app. If the vault is locked, too, the app asks for its password first, which also opens the app lock.
 */
export const selectIsLocked = ({ appLocked, vaultUnlocked }: Readonly<AppState>): boolean => appLocked && vaultUnlocked;
