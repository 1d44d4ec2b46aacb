import { useState } from 'react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { transferOf } from './quorSyncTransfer';

/** The state and actions of moving an account, which may have begun before this dialog was opened. */
export function useQuorSyncTransfer() {
  const store = useStore();
  const services = useServices();
  const state = useApp(({ quorSync }) => quorSync);
  const [newVaultPassphrase, setNewVaultPassphrase] = useState('');
  const { handleScannedPairingUri, ...actions } = transferOf({ store, services });
  return {
    ...state,
    ...actions,
    newVaultPassphrase,
    setNewVaultPassphrase,
    handleScannedPairingUri: (text: string) => handleScannedPairingUri(text, newVaultPassphrase),
  };
}
