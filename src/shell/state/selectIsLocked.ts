import type { AppState } from '../../foundation/app';

/** The lock screen lies over the app: whatever opens by itself waits for its end. The gate's password opens the app as well. */
export const selectIsLocked = ({ appLocked, vaultUnlocked }: Readonly<AppState>): boolean => appLocked && vaultUnlocked;
