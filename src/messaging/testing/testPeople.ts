/** A gateway for each test, and people with the real apps but no page. Call `testPeople` once in a test file. */
import { afterEach, beforeEach, vi } from 'vitest';
import { type Gateway, type GatewayOptions, startGateway } from '../../../server/gateway';
import { stubPage } from '../../device/testing/stubPage';
import { keepQuiet } from '../../gateway/testing/quiet';
import { startTestUser, type TestUser } from './testUser';

export type TestUserOptions = Partial<Parameters<typeof startTestUser>[0]>;

export function testPeople(options: GatewayOptions = {}) {
  keepQuiet();
  let gateway: Gateway;
  const users: TestUser[] = [];
  beforeEach(async () => {
    gateway = await startGateway({ recordFrames: true, ...options });
    stubPage(gateway.origin);
    vi.stubGlobal('document', Object.assign(new EventTarget(), { querySelectorAll: () => [] }));
  });
  function endAll() {
    for (const user of users.splice(0)) user.close();
  }
  afterEach(async () => {
    endAll();
    await gateway.stop();
    vi.unstubAllGlobals();
  });

  /** Creates a person whose app is not connected yet. */
  async function open(name: string, options: TestUserOptions = {}): Promise<TestUser> {
    const user = await startTestUser({ name, origin: gateway.origin, ...options });
    users.push(user);
    return user;
  }

  return {
    gateway: () => gateway,
    open,
    async start(name: string, options?: TestUserOptions): Promise<TestUser> {
      const user = await open(name, options);
      await user.connect();
      return user;
    },
    endAll,
  };
}
