/** The decrypted photos of people and groups: one load and one display address each, however many places show them. */
import { useEffect, useReducer } from 'react';
import { useServices } from '../foundation/app';
import type { MediaDescriptor } from '../foundation/records';

export type AvatarPhotos = ReturnType<typeof createAvatarPhotos>;

declare module '../foundation/app' {
  interface Services {
    /** Null while attachments cannot be loaded. */
    avatarPhotos: AvatarPhotos | null;
  }
}

const keyOf = ({ cid, key, iv }: MediaDescriptor) => `${cid} ${key} ${iv}`;

/** `load` gives the address of the decrypted picture, and may fail. */
export function createAvatarPhotos({ load }: { load(photo: MediaDescriptor): Promise<string> }) {
  const addresses = new Map<string, string>();
  const loads = new Map<string, Promise<void>>();

  async function start(photo: MediaDescriptor): Promise<void> {
    try {
      addresses.set(keyOf(photo), await load(photo));
    } catch {
      // The letters stay. Whoever shows the photo next tries again.
    } finally {
      loads.delete(keyOf(photo));
    }
  }

  return {
    addressOf: (photo: MediaDescriptor): string | null => addresses.get(keyOf(photo)) ?? null,
    /** Resolves when there is an address, or will be none. */
    load(photo: MediaDescriptor): Promise<void> {
      const running = loads.get(keyOf(photo)) ?? start(photo);
      loads.set(keyOf(photo), running);
      return running;
    },
  };
}

/** The `src` of an Avatar: null until the photo is there. */
export function useAvatarPhoto(photo: MediaDescriptor | null | undefined): string | null {
  const { avatarPhotos } = useServices();
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const address = photo && avatarPhotos ? avatarPhotos.addressOf(photo) : null;
  const missing = photo && !address ? keyOf(photo) : null;

  // The key stands for the photo, which may be a new object with the same content.
  useEffect(() => {
    if (!missing || !photo) return;
    let isShown = true;
    avatarPhotos?.load(photo).then(() => isShown && drawAgain());
    return () => {
      isShown = false;
    };
  }, [avatarPhotos, missing]);
  return address;
}
