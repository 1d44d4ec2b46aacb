// Installs the packages if they are missing, or belong to another lockfile or Node version. Imports only Node's own modules, because there
// may be no packages yet.
import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import nodeModule from 'node:module';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/**
 * The project's folder. `import.meta.dirname` is not used, because older versions of Node lack it, and would fail before they can report
 * that they are too old.
 */
export const root = resolve(fileURLToPath(import.meta.url), '../..');
export const marker = join(root, 'node_modules', '.installed');

/** On Windows, npm can only be started through a shell. */
const isWindows = process.platform === 'win32';

/** Node 22.13 and newer include SQLite, so the SQLite package need not be compiled. */
const hasSqlite = () => nodeModule.isBuiltin('node:sqlite');

/**
 * Whether all packages are installed, including those for development: npm omits these if NODE_ENV is "production", but the build needs
 * them.
 */
function hasPackages() {
  const { dependencies, devDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  return Object.keys({ ...dependencies, ...devDependencies }).every((name) =>
    existsSync(join(root, 'node_modules', name)),
  );
}

function sqliteWorks() {
  if (hasSqlite()) return true;
  try {
    const Database = nodeModule.createRequire(join(root, 'package.json'))('better-sqlite3');
    new Database(':memory:').close();
    return true;
  } catch {
    return false;
  }
}

function giveUp(advice) {
  console.error(advice);
  process.exit(1);
}

/** Finds the compiler's last error message, which helps more than npm's stack trace. */
function whyIn(said) {
  const lines = said.split('\n').map((line) => line.replace(/^npm (error|ERR!) ?/, ''));
  const line = lines.findLast((one) => /\berror: /.test(one)) ?? lines.findLast((one) => one.includes('Error: '));
  return line?.replace(/^gyp ERR! (stack Error: )?/, '') ?? '';
}

/**
 * Compiles the SQLite package, the only package that has to be compiled. The compiler option -O1 takes half as long as the usual -O3, and
 * the gateway runs just as fast. Resolves with the last error message, or an empty text if there was none.
 */
const compileSqlite = () =>
  new Promise((done) => {
    const env = { ...process.env, CFLAGS: `${process.env.CFLAGS ?? ''} -O1`, JOBS: 'max' };
    const stdio = ['ignore', 'pipe', 'pipe'];
    const child = spawn('npm', ['rebuild', 'better-sqlite3'], { cwd: root, env, stdio, shell: isWindows });
    let said = '';
    const hear = (text) => {
      said += text;
    };
    child.stdout.on('data', hear);
    child.stderr.on('data', hear);
    child.on('error', ({ message }) => done(message));
    child.on('close', () => done(whyIn(said)));
  });

/**
 * Installs all packages before it returns. The returned promise resolves when SQLite is compiled, too, so that other work can run
 * meanwhile.
 */
export function install() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major < 20 || (major === 20 && minor < 19))
    giveUp(`Halvex needs Node 20.19 or newer. This is ${process.version}.`);
  const lock = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .digest('hex');
  const wanted = `${lock} ${process.versions.modules} ${hasSqlite()}`;
  try {
    if (readFileSync(marker, 'utf8') === wanted && hasPackages()) return Promise.resolve();
  } catch {}
  console.log('Installing packages …');
  try {
    const words = ['ci', '--loglevel=error', '--include=dev', '--include=optional', '--ignore-scripts'];
    execFileSync('npm', words, { cwd: root, stdio: 'inherit', shell: isWindows });
  } catch {
    giveUp('The packages could not be installed. This takes a network the first time.');
  }
  return finish(wanted);
}

/**
 * Compiles SQLite if necessary. Then writes the marker file, which says that the installation is complete. Without this file, the next
 * start installs everything again.
 */
async function finish(wanted) {
  const why = hasSqlite() ? '' : await compileSqlite();
  if (!sqliteWorks())
    giveUp(`SQLite could not be compiled${why && `: ${why}`}
Node 22.13 and newer bring it along. This is ${process.version}, which needs Python, make
and a C++ compiler for it (Debian: apt-get install python3 make g++).`);
  writeFileSync(marker, wanted);
}
