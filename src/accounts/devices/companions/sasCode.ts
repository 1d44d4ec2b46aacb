import { sha256Hex } from '../../../foundation/bytes';

/** Computes the six digits that both pages show. `label` names the protocol, so that its digits are not valid in another one. */
export function sasCodeOf(label: string, valueA: string, valueB: string): string {
  const [smaller, larger] = [valueA, valueB].sort((a, b) => (a < b ? -1 : a > b ? 1 : 0));
  const digits = Number.parseInt(sha256Hex(`${label}:${smaller}:${larger}`).slice(0, 8), 16) % 1_000_000;
  return String(digits).padStart(6, '0');
}
