/**
 * Types the build for TypeScript callers: unchanged sources are skipped, and `next` is moved to
 * `appDir`.
 */
export function buildAll(): Promise<void>;
export function replaceBuild(appDir: string, next: string): void;
