import { AppLockRow } from './AppLockRow';
import { RecoveryPhraseRow } from './RecoveryPhraseRow';

export const meRows = { appLock: AppLockRow, recoveryPhrase: RecoveryPhraseRow };
