import { availableParallelism, loadavg } from 'node:os';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } from './e2e/elementTimeout.ts';
import { launchOptions } from './scripts/chromium.mjs';
import { SlowFirst } from './scripts/slowFirst.ts';

/** Long timeouts, because a busy machine must not fail a test. */
const longTimeouts = { testTimeout: 240_000, expect: { poll: { timeout: 60_000 } } };

const cores = availableParallelism();
/**
 * Tests with browsers run after all others, half as many at a time as there are cores. More would not be faster. If other programs keep the
 * machine busy, even fewer run, because calls have to connect within seconds.
 */
const browserTests = {
  sequence: { groupOrder: 1 },
  maxWorkers: Math.max(1, Math.ceil(cores / (loadavg()[0]! > 2 * cores ? 4 : 2))),
};

const nodeTests = {
  environment: 'node',
  // Newer versions of Node define `navigator` with English as its language. Remove it, because these tests run without a browser.
  execArgv: 'navigator' in globalThis ? ['--no-experimental-global-navigator'] : [],
  pool: 'threads',
  isolate: false,
  ...longTimeouts,
} as const;
const freshModules = './scripts/freshModules.ts';
const sessionTexts = './scripts/sessionTexts.ts';

export default defineConfig({
  test: {
    reporters: ['default', './scripts/reporter.mjs'],
    // Vitest reads this timeout only here, not in the project with the browser.
    browser: { connectTimeout: 300_000 },
    sequence: { sequencer: SlowFirst },
    projects: [
      {
        // Plain logic and the gateway, with SQLite.
        test: {
          ...nodeTests,
          name: 'node',
          include: ['{src,server,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.*', 'server/siblings.test.ts', 'server/store/postgres/**'],
          setupFiles: [freshModules, sessionTexts, './scripts/needSqlite.ts'],
        },
      },
      {
        // The gateway's tests again, with a PostgreSQL database that several gateways share.
        test: {
          ...nodeTests,
          name: 'postgres',
          include: ['server/**/*.test.ts', 'src/groups/schedules.test.ts'],
          exclude: ['server/store/sqlite/**'],
          globalSetup: ['./server/testing/preparePostgres.ts'],
          setupFiles: [freshModules, sessionTexts, './server/testing/needPostgres.ts'],
        },
      },
      {
        // Tests that need a real browser page: databases, workers, locks, peer connections, fake camera and microphone.
        plugins: [react()],
        worker: { format: 'es' },
        optimizeDeps: {
          include: [
            'react',
            'react-dom',
            'react-dom/client',
            'react/jsx-dev-runtime',
            'react/jsx-runtime',
            'lucide-react',
            '@base-ui/react/dialog',
            '@base-ui/react/drawer',
            'qr',
            'qr/decode.js',
            'axe-core',
            '@capacitor/core',
            '@noble/ciphers/chacha.js',
            '@noble/curves/ed25519.js',
            '@noble/curves/secp256k1.js',
            '@noble/hashes/hkdf.js',
            '@noble/hashes/hmac.js',
            '@noble/hashes/pbkdf2.js',
            '@noble/hashes/sha2.js',
            '@noble/hashes/sha3.js',
            '@noble/hashes/utils.js',
            '@noble/post-quantum/ml-kem.js',
            '@scure/bip32',
            '@scure/bip39',
            '@scure/bip39/wordlists/english.js',
            'libsodium-wrappers',
          ],
        },
        test: {
          ...browserTests,
          name: 'browser',
          include: ['src/**/*.browser.test.{ts,tsx}'],
          setupFiles: [sessionTexts],
          ...longTimeouts,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: launchOptions(), contextOptions: { reducedMotion: 'reduce' } }),
            // Lets tests switch animations on.
            commands: {
              emulateMotion: ({ page }, reducedMotion: 'no-preference' | 'reduce') =>
                page.emulateMedia({ reducedMotion }),
            },
            instances: [{ browser: 'chromium' }],
          },
        },
      },
      {
        // Tests of the whole app: several users in separate browser contexts, and a real gateway.
        test: {
          ...browserTests,
          name: 'e2e',
          environment: 'node',
          include: ['e2e/**/*.test.ts'],
          // Without isolation, the test files of a process share one browser.
          isolate: false,
          ...longTimeouts,
          // Poll as long as Playwright waits for an element.
          expect: { poll: { timeout: PAGE_ELEMENT_TIMEOUT_IN_TESTS_MS } },
          testTimeout: 600_000,
          hookTimeout: 600_000,
          globalSetup: ['./e2e/prepare.ts'],
          setupFiles: [sessionTexts, './e2e/needPeople.ts'],
        },
      },
    ],
  },
});
