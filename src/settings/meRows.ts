/*
 * Places the diagnostics row in the advanced group of rows.
 */
import { DiagnosticsRow } from './DiagnosticsRow';

export const meRows = { advanced: { diagnostics: DiagnosticsRow } };
