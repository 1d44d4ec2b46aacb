import type { AppState } from '../../foundation/app';

/** Whether the lock screen covers the app. While the vault is locked, its password is asked for first, and opens both. */
export const selectIsLocked = ({ appLocked, vaultUnlocked }: Readonly<AppState>): boolean => appLocked && vaultUnlocked;
