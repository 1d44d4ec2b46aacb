import type { LaunchOptions } from 'playwright';

type Needs = { notifications?: boolean };
export function hasWindowless(): boolean;
export function chromiumPath(needs?: Needs): string | undefined;
export function launchOptions(needs?: Needs): LaunchOptions;
