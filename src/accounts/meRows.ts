import { AppLockRow } from './AppLockRow';
import { RecoveryPhraseRow } from './RecoveryPhraseRow';

export const meRows = { security: { appLock: AppLockRow, recoveryPhrase: RecoveryPhraseRow } };
