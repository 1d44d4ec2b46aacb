/** A letter that was taken for somebody is recognised by its id when it is sent again, on any gateway. */
import type { Did } from '../../../src/foundation/records';
import type { Clock } from '../../clock';
import { fingerprint } from '../../credentials';
import type { Postgres } from '../../store/postgres/postgresStore';
import { one } from '../../store/store';
import { deliveryId, type Letter, repeatId } from '../mailbox';

/** The first one counts. While gateways of the version before may have taken it, or be asked to, theirs follows. */
export type IdsOf = (letter: Letter, recipient: Did) => string[];

export async function createIds({
  postgres,
  clock,
}: {
  postgres: Postgres;
  clock: Pick<Clock, 'now'>;
}): Promise<IdsOf> {
  const row = await one(postgres.query<{ value: string }>("SELECT value FROM secrets WHERE name = 'former ids until'"));
  const until = Number(row?.value ?? 0);
  return (letter, recipient) => {
    const id = fingerprint(repeatId(letter, recipient));
    return clock.now() < until ? [id, fingerprint(deliveryId(letter, recipient))] : [id];
  };
}
