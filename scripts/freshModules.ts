/**
 * Test files share processes, since starting one costs more than most of them take. Each still begins with modules of its own, with
 * the real clock and the real globals.
 */
import { vi } from 'vitest';

vi.resetModules();
vi.useRealTimers();
vi.unstubAllGlobals();
