import { afterEach, expect, test, vi } from 'vitest';
import type { AppState, Services } from '../../foundation/app';
import type { SheetName } from '../../foundation/sheets';
import { shellStore } from '../testing/shellStore';
import { createMayInterrupt } from './mayInterrupt';

afterEach(() => void vi.unstubAllGlobals());

const sheet = (name: SheetName) => ({ openSheets: [{ id: 1, name, about: {} }] });

test.each<[where: string, state: Partial<AppState>, around: { isTyping?: true; isCovered?: true }, may: boolean]>([
  ['yes over a list', {}, {}, true],
  ['no while the user types in a search field', {}, { isTyping: true }, false],
  ['no over a conversation', { inThread: true }, {}, false],
  ['no over a call', { callUi: {} as never }, {}, false],
  ['no over another sheet', sheet('chatMenu'), {}, false],
  ['no over a question', {}, { isCovered: true }, false],
  ['yes behind the introduction for new users', sheet('onboarding'), { isCovered: true }, true],
])('whether a sheet may open by itself: %s', (_where, state, { isTyping = false, isCovered = false }, may) => {
  vi.stubGlobal('document', { activeElement: { matches: () => isTyping } });
  const services = { overlays: { layers: { isCovering: () => isCovered } } } as unknown as Services;
  expect(createMayInterrupt({ store: shellStore(state), services })()).toBe(may);
});
