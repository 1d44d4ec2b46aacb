/**
 * People whom no test has to sign up. They did so once, for real, before all tests: each test gets a copy of their devices and of
 * the gateway that knows them. `signUpPeople` makes them.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { BrowserContextOptions } from 'playwright';

/** The two know each other, and nobody else. */
export const FRIENDS: [string, string] = ['ada_l', 'ben_k'];
export const STRANGERS = ['cal_m', 'dee_o', 'eve_p', 'fay_w'];

export const peoplesFolder = resolve(import.meta.dirname, '../build/people');
/** Stands for the address of whichever gateway a copy belongs to. */
export const PEOPLES_ORIGIN = 'http://people.invalid';

export const peoplesGateway = join(peoplesFolder, 'gateway');

/** Undefined for somebody who has to sign up. */
export function storedDevice(name: string, origin: string): BrowserContextOptions['storageState'] {
  const file = join(peoplesFolder, `${name}.json`);
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8').replaceAll(PEOPLES_ORIGIN, origin)) : undefined;
}
