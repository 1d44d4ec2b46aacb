import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';

export const MIN_BACKUP_FILE_PASSWORD_LENGTH = 8;

/**
 * The state of the password for a backup file, which the user types or has generated. Nobody can recover it, so the user confirms that
 * they have saved it (`isKept`).
 */
export function usePassphrase() {
  const { session } = useServices();
  const [password, setPassword] = useState('');
  const [isShown, setShown] = useState(false);
  const [isKept, setKept] = useState(false);
  const [lastMade, setLastMade] = useState('');
  return {
    password,
    isShown,
    isKept,
    /** True if the password was generated and not typed. The user does not know it yet. */
    isMade: password !== '' && password === lastMade,
    isLongEnough: password.length >= MIN_BACKUP_FILE_PASSWORD_LENGTH,
    setPassword,
    setShown,
    setKept,

    /** Generates a password, shows it in the field and returns it. */
    async generate(): Promise<string | undefined> {
      Haptics.light();
      const made = await session?.crypto.generatePassphrase();
      if (!made) return undefined;
      setPassword(made);
      setLastMade(made);
      setShown(true);
      setKept(false);
      return made;
    },
  };
}
export type Passphrase = ReturnType<typeof usePassphrase>;
