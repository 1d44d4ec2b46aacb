// Installs the packages when they are missing or belong to another lockfile or Node. Only Node's own modules here.
import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import nodeModule from 'node:module';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

/** In a way that older versions of Node know as well: they are told below what is wrong. */
export const root = resolve(fileURLToPath(import.meta.url), '../..');
export const marker = join(root, 'node_modules', '.installed');

/** There npm starts only through the shell. */
const isWindows = process.platform === 'win32';

/** From 22.13 on Node has SQLite inside: the package for it, the only one that has to be compiled, stays as it came. */
const hasSqlite = () => nodeModule.isBuiltin('node:sqlite');

/** Also of those that only build: npm leaves them out where it was told that this is production. */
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

/** The compiler's last complaint says more than the stack of whoever called it. */
function whyIn(said) {
  const lines = said.split('\n').map((line) => line.replace(/^npm (error|ERR!) ?/, ''));
  const line = lines.findLast((one) => /\berror: /.test(one)) ?? lines.findLast((one) => one.includes('Error: '));
  return line?.replace(/^gyp ERR! (stack Error: )?/, '') ?? '';
}

/**
 * The only package that has to be compiled. With -O1 a gateway is as quick as with the usual -O3, and the compiler more than twice.
 * Resolves to the last thing that was said about an error, if there was any.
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

/** When this returns, all but SQLite can be used, and that as well once it resolves: until then there is time for other things. */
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

/** Whoever is interrupted before the end begins anew. */
async function finish(wanted) {
  const why = hasSqlite() ? '' : await compileSqlite();
  if (!sqliteWorks())
    giveUp(`SQLite could not be compiled${why && `: ${why}`}
Node 22.13 and newer bring it along. This is ${process.version}, which needs Python, make
and a C++ compiler for it (Debian: apt-get install python3 make g++).`);
  writeFileSync(marker, wanted);
}
