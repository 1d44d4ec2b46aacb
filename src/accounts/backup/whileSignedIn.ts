import type { Services } from '../../foundation/app';

/**
 * Returns a function that throws after the user has signed out. Call it after each long wait in a backup or restore: signing out does
 * not wait for these, and anything they store afterwards would stay on the device.
 */
export function whileSignedIn({ services }: { services: Pick<Services, 'session'> }): () => void {
  const { session } = services;
  return () => {
    if (!session || services.session !== session) throw new Error('No account is open any more');
  };
}
