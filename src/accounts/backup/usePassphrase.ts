import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';

export const MIN_PASSPHRASE_LETTERS = 8;

/**
 * The password of a file, which nobody can bring back: it is typed or made here, and its user says that it is kept. A new one has
 * to be kept anew.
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
    /** It was not typed: nobody knows it yet. */
    isMade: password !== '' && password === lastMade,
    isLongEnough: password.length >= MIN_PASSPHRASE_LETTERS,
    setPassword,
    setShown,
    setKept,

    /** Resolves with the new one, which is shown. */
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
