/*
 * Types the browser lookup for TypeScript callers; a path is undefined if nothing was found.
 */
import type { LaunchOptions } from 'playwright';

export function hasWindowless(): boolean;
export function chromiumPath(): string | undefined;
export function firefoxPath(): string | undefined;
export function launchOptions(options?: { whole?: boolean }): LaunchOptions;
