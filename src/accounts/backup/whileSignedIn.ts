import type { Services } from '../../foundation/app';

/**
 * Signing out waits for no backup. Whoever makes one, or takes one in, calls the answer after each long wait: it fails once the
 * account has left, since whatever is written then would stay behind on the device.
 */
export function whileSignedIn({ services }: { services: Pick<Services, 'session'> }): () => void {
  const { session } = services;
  return () => {
    if (!session || services.session !== session) throw new Error('No account is open any more');
  };
}
