import { vi } from 'vitest';
import { memoryStorage, stubPage } from '../../device/testing/stubPage';
import type { People } from '../../foundation/records';
import type { AccountPort } from '../accountPort';

/** Gives vault tests in Node what they need of a browser page: an address, storage and events. Undo it with `vi.unstubAllGlobals()`. */
export function stubVaultPage(address?: string): void {
  stubPage(address);
  vi.stubGlobal('sessionStorage', memoryStorage());
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, page[name].bind(page));
}

const nobody: People = { contacts: [], blocked: [], requests: [], verified: {}, self: [], deletedMoments: [] };

/** A fake directory, profile and contact list of one device. */
export function createFakePort() {
  const device = {
    people: null as People | null,
    handles: {} as Record<string, string>,
    profile: null as { nickname: string } | null,
  };
  const port: AccountPort = {
    registerQuorId(quorId, did) {
      device.handles[quorId] = did;
    },
    findHandle: async () => null,
    saveProfile(profile) {
      device.profile = { ...device.profile, ...profile };
    },
    loadPeople: async () => device.people,
    async restorePeople(people) {
      device.people = people;
    },
    joinPeople: (copy, own) => ({ ...own, contacts: [...copy.contacts, ...own.contacts] }),
    areAlike: (one, other) => JSON.stringify(one) === JSON.stringify(other),
    settleRequests() {},
    takeProfile() {},
    readPeople: (value) => ({ ...nobody, ...(value as object) }),
  };
  return { port, device };
}
