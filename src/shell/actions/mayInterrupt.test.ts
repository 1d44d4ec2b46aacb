/*
 * Checks when a sheet the user did not ask for may open, by running the real rule against a test
 * store, a stubbed focused element and a stubbed overlay layer. Each row that expects false
 * changes one condition only, so it proves that this condition alone is enough to forbid opening.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { AppState, Services } from '../../foundation/app';
import type { SheetName } from '../../foundation/sheets';
import { shellStore } from '../testing/shellStore';
import { createMayInterrupt } from './mayInterrupt';

afterEach(() => void vi.unstubAllGlobals());

const sheet = (name: SheetName) => ({ openSheets: [{ id: 1, name, about: {} }] });

test.each<[where: string, state: Partial<AppState>, around: { isTyping?: true; isCovered?: true }, may: boolean]>([
  ['it may open over a list', {}, {}, true],
  ['it may not open while the user types in a search field', {}, { isTyping: true }, false],
  ['it may not open over a conversation', { inThread: true }, {}, false],
  ['it may not open over a call', { callUi: {} as never }, {}, false],
  ['it may not open over another sheet', sheet('chatMenu'), {}, false],
  ['it may not open over a question', {}, { isCovered: true }, false],
  ['it may open behind the introduction for new users', sheet('onboarding'), { isCovered: true }, true],
])(
  'a sheet that the user did not ask for opens only when it interrupts nothing: %s',
  (_where, state, { isTyping = false, isCovered = false }, may) => {
    // The stub answers the same for whatever selector it is asked about, so typing is simply on or
    // off.
    vi.stubGlobal('document', { activeElement: { matches: () => isTyping } });
    const services = { overlays: { layers: { isCovering: () => isCovered } } } as unknown as Services;
    expect(createMayInterrupt({ store: shellStore(state), services })()).toBe(may);
  },
);
