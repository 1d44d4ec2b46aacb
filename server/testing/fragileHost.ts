/**
 * Starts gateways for tests in which things go wrong: crashes, wrong clocks, a full or read-only database, or a return to an older copy of
 * the data. There is one gateway with its own files. If the tests run with PostgreSQL, there are two gateways with a common database.
 */
import { once } from 'node:events';
import { createServer, connect as openSocket, type Socket } from 'node:net';
import pg from 'pg';
import { inject, onTestFinished } from 'vitest';
import { type Gateway, type GatewayOptions, startGateway } from '../gateway';
import { createDatabase, freePort } from './postgres';
import { asIfKilled, temporaryFolder } from './runGateway';

export type Trouble = 'full' | 'read-only';

/** A proxy between one gateway and its database. The test uses it to break the gateway's connections. */
async function openProxy(url: string) {
  const { hostname, port } = new URL(url);
  const sockets = new Set<Socket>();
  let isOpen = true;
  const server = createServer((near) => {
    if (!isOpen) return void near.destroy();
    const far = openSocket(Number(port), hostname);
    for (const [one, other] of [
      [near, far],
      [far, near],
    ] as const) {
      sockets.add(one);
      one.pipe(other);
      one.on('error', () => {});
      one.on('close', () => {
        sockets.delete(one);
        other.destroy();
      });
    }
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const own = new URL(url);
  own.port = String((server.address() as { port: number }).port);
  const cut = () => {
    isOpen = false;
    for (const socket of sockets) socket.destroy();
  };
  return {
    url: own.href,
    cut,
    mend: () => {
      isOpen = true;
    },
    close: () => {
      cut();
      server.close();
    },
  };
}
type DatabaseProxy = Awaited<ReturnType<typeof openProxy>>;

/** Makes a PostgreSQL database full or read-only, or replaces it by an older copy. */
async function openTroubles(databaseUrl: string) {
  const name = databaseUrl.split('/').at(-1)!;
  const client = new pg.Client(inject('postgresUrl'));
  await client.connect();
  const within = async (sql: string) => {
    const inside = new pg.Client(databaseUrl);
    await inside.connect();
    await inside.query(sql);
    await inside.end();
  };
  const endAll = () =>
    client.query(
      'SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = $1 AND pid <> pg_backend_pid()',
      [name],
    );
  /** Breaks all connections to the database, and allows no new ones until `work` is done. */
  async function alone(proxies: readonly DatabaseProxy[], work: () => Promise<unknown>) {
    for (const proxy of proxies) proxy.cut();
    await endAll();
    for (;;) {
      const { rows } = await client.query('SELECT 1 FROM pg_stat_activity WHERE datname = $1', [name]);
      if (!rows.length) break;
    }
    await work();
    for (const proxy of proxies) proxy.mend();
  }
  await within(`CREATE FUNCTION no_room() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN RAISE EXCEPTION 'No space left on device' USING ERRCODE = '53100'; END $$`);

  return {
    async suffer(trouble: Trouble, meanwhile: () => Promise<unknown>) {
      if (trouble === 'full') {
        const tables = ['mail', 'vault_copies', 'files', 'bundles'];
        await within(
          tables
            .map((t) => `CREATE TRIGGER no_room BEFORE INSERT OR UPDATE ON ${t} EXECUTE FUNCTION no_room()`)
            .join(';'),
        );
        await meanwhile();
        await within(tables.map((table) => `DROP TRIGGER no_room ON ${table}`).join(';'));
      } else {
        await client.query(`ALTER DATABASE ${name} SET default_transaction_read_only = on`);
        await endAll();
        await meanwhile();
        await client.query(`ALTER DATABASE ${name} RESET default_transaction_read_only`);
        await endAll();
      }
    },
    async backUp(proxies: readonly DatabaseProxy[]) {
      await alone(proxies, () => client.query(`CREATE DATABASE ${name}_copy TEMPLATE ${name}`));
      return () =>
        alone(proxies, async () => {
          await client.query(`DROP DATABASE ${name}`);
          await client.query(`ALTER DATABASE ${name}_copy RENAME TO ${name}`);
        });
    },
    stop: () => client.end(),
  };
}

export type FragileHost = Awaited<ReturnType<typeof startFragileHost>>;

export async function startFragileHost(options: GatewayOptions) {
  const server = inject('postgresUrl');
  const databaseUrl = server && (await createDatabase(server));
  const ends: Promise<void>[] = [];
  const gateways: Gateway[] = [];
  const proxies: DatabaseProxy[] = [];
  const clocks: { wrongByMs: number }[] = [];
  /** `names`: the names by which the running gateways know each other. `named`: the names of all gateways that were ever started here. */
  const names: string[] = [];
  const named = new Set<string>();
  let dataDir = temporaryFolder();

  async function start(i: number, wrongByMs = clocks[i]?.wrongByMs ?? 0, port?: number) {
    const clock = { wrongByMs };
    clocks[i] = clock;
    const proxy = databaseUrl ? await openProxy(databaseUrl) : undefined;
    if (proxy) proxies[i] = proxy;
    gateways[i] = await startGateway({
      ...options,
      port: port ?? (await freePort()),
      dataDir: databaseUrl ? temporaryFolder() : dataDir,
      databaseUrl: proxy?.url,
      clock: () => Date.now() + clock.wrongByMs,
    });
    if (!databaseUrl) return;
    const all = await gateways[i].store.query<{ name: string }>('SELECT name FROM gateways');
    names[i] = all.map(({ name }) => name).find((name) => !named.has(name))!;
    named.add(names[i]);
  }

  for (let i = 0; i < (databaseUrl ? 2 : 1); i++) await start(i);
  const troubles = databaseUrl ? await openTroubles(databaseUrl) : undefined;
  onTestFinished(async () => {
    ends.push(...gateways.map((gateway) => gateway.stop()));
    await Promise.all(ends);
    for (const proxy of proxies) proxy.close();
    await troubles?.stop();
  });

  return {
    gateways,
    isShared: databaseUrl !== undefined,
    /** Kills a gateway, and starts another one in its place. `wrongByMs`: how wrong its clock is until `setClock` corrects it. */
    async kill(i: number, wrongByMs?: number) {
      const killed = gateways[i]!;
      proxies[i]?.close();
      if (!databaseUrl) dataDir = asIfKilled(dataDir);
      killed.cut();
      ends.push(killed.stop());
      await start(i, wrongByMs);
    },
    /**
     * Copies everything that the gateways have stored. Returns a function that replaces the present data by this copy. Gateways with a
     * common database keep running meanwhile. A single gateway is stopped and started again at the same address.
     */
    async backUp(): Promise<() => Promise<void>> {
      if (troubles) return troubles.backUp(proxies);
      const copy = asIfKilled(dataDir);
      return async () => {
        const [former] = gateways;
        await former!.stop();
        dataDir = copy;
        await start(0, undefined, former!.port);
      };
    },
    setClock(i: number, wrongByMs: number) {
      clocks[i]!.wrongByMs = wrongByMs;
    },
    /**
     * Deletes killed gateways from the database's list of gateways. The running ones would do so themselves, but only after some seconds.
     */
    async forgetKilled() {
      if (databaseUrl)
        await gateways[0]!.store.query(
          'DELETE FROM gateways WHERE name NOT IN (SELECT value FROM json_each(?))',
          JSON.stringify(names),
        );
    },
    async causeTrouble(trouble: Trouble, meanwhile: () => Promise<unknown>) {
      if (troubles) return troubles.suffer(trouble, meanwhile);
      const { query } = gateways[0]!.store;
      const set = (pragma: string) => query(`PRAGMA ${pragma}`);
      await set(trouble === 'full' ? 'max_page_count = 1' : 'query_only = 1');
      await meanwhile();
      await set(trouble === 'full' ? 'max_page_count = 1000000' : 'query_only = 0');
    },
    /** Moves the clocks of all gateways ahead. */
    async advanceClocks(ms: number) {
      for (const gateway of gateways) await gateway.advance(ms);
    },
  };
}
