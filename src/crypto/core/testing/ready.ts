/** Imported by whoever uses the core without its worker, tests and benches: their code runs once the curves are there. */
import { curvesReady } from '../curves';

await curvesReady;
