/*
 * Checks in a real browser that the panel's switch survives answers that arrive out of order. The
 * bridge's health request is replaced by promises that the test resolves by hand, so it can answer
 * a late request before an early one. Finally, it checks that the switch follows the phone again.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { KeepAliveBridge, type KeepAliveHealthStats } from '../../device/keepAliveBridge';
import { AppContext, createStore, type Services } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { KeepAlivePanel } from './KeepAlivePanel';
import { keepAliveTexts } from './texts';

addTexts({ keepAlive: keepAliveTexts });

let root: Root;
beforeEach(() => {
  // Dismissed kills are kept in local storage and would carry over from another test. The language
  // is fixed because the test looks for English text.
  localStorage.clear();
  setLocale('en');
  root = createRoot(document.body.appendChild(document.createElement('div')));
});
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

/**
 * A phone whose service is off but whose permissions are all granted. Tests spread it and change
 * single fields.
 */
const stopped: KeepAliveHealthStats = {
  ...{ running: false, wsConnected: false, lastHeartbeatAt: 0, lastPongAt: 0, dozeIntervalSec: 0 },
  ...{ unexpectedKillCount: 0, batteryWhitelisted: true, exactAlarmAllowed: true, brand: '', manufacturer: '' },
};

test('an outdated answer of the phone does not turn off the switch of the background service', async () => {
  // Holds the resolver of each unanswered request, oldest first. `splice(0)` takes them all out,
  // so each batch is answered once.
  const answers: ((health: KeepAliveHealthStats) => void)[] = [];
  const ask = vi.spyOn(KeepAliveBridge, 'getHealthStats');
  ask.mockImplementation(() => new Promise((answer) => answers.push(answer)));
  const start = vi.spyOn(KeepAliveBridge, 'start').mockResolvedValue(true);
  root.render(
    <LocaleProvider>
      <AppContext value={{ store: createStore({} as never), services: { toast() {} } as unknown as Services }}>
        <KeepAlivePanel />
      </AppContext>
    </LocaleProvider>,
  );
  // The panel renders nothing before its first answer, so the request must exist before the switch
  // can be looked up.
  await expect.poll(() => answers.length).toBeGreaterThan(0);
  for (const answer of answers.splice(0)) answer(stopped);
  const service = page.getByRole('switch');
  await expect.element(service).not.toBeChecked();

  // Focus makes the panel ask again. These requests stay open in `late` until after the click.
  dispatchEvent(new Event('focus'));
  const late = answers.splice(0);
  // Without an open request, the rest would pass without testing an outdated answer.
  expect(late).not.toEqual([]);
  await service.click();
  await expect.element(service).toBeChecked();
  // The phone answers the latest request first. Its answers to the earlier requests arrive afterwards, and are outdated.
  for (const answer of answers.splice(0)) answer({ ...stopped, wsConnected: true });
  await expect.element(page.getByText('Connected to the gateway')).toBeVisible();
  for (const answer of late) answer(stopped);
  // Gives React a frame to render, so that a wrong change would be visible to the checks below.
  await new Promise(requestAnimationFrame);
  await expect.element(service).toBeChecked();
  await expect.element(page.getByText('Connected to the gateway')).toBeVisible();
  expect(start).toHaveBeenCalledTimes(1);

  // For a few seconds after the user has turned the background service on or off, the phone's answers do not change its switch. After that,
  // they do.
  ask.mockResolvedValue(stopped);
  // Polls until the switch turns off. Nothing here triggers a request, so this relies on the panel
  // asking by itself.
  await expect.element(service).not.toBeChecked();
});
