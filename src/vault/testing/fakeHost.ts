import { vi } from 'vitest';
import { memoryStorage, stubPage } from '../../device/testing/stubPage';
import type { AccountPort } from '../AccountVault';
import type { CarriedContact } from '../migrationLink';

/** A page for the vault in Node: its address, storage and events. Undo it with `vi.unstubAllGlobals()`. */
export function stubVaultPage(address?: string): void {
  stubPage(address);
  vi.stubGlobal('sessionStorage', memoryStorage());
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page));
}

/** Directory, profile and contact list of one device. */
export function createFakePort() {
  const device = {
    contacts: [] as CarriedContact[] | null,
    handles: {} as Record<string, string>,
    profile: null as { nickname: string } | null,
  };
  const port: AccountPort = {
    registerQuorId(quorId, did) {
      device.handles[quorId] = did;
    },
    saveProfile(profile) {
      device.profile = profile;
    },
    loadContacts: async () => device.contacts,
    async restoreContacts(contacts) {
      const restored = new Map([...contacts, ...(device.contacts ?? [])].map((one) => [one.did, one]));
      device.contacts = [...restored.values()];
    },
  };
  return { port, device };
}
