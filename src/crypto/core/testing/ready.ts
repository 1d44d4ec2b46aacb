/**
 * Tests and benchmarks that use the crypto core without its worker import this file first. It waits until the elliptic
 * curves are loaded.
 */
import { curvesReady } from '../curves';

await curvesReady;
