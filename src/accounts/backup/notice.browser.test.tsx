import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { AppContext, type Services } from '../../foundation/app';
import { LocaleProvider } from '../../foundation/LocaleProvider';
import { setLocale } from '../../foundation/translate';
import { messagingStore } from '../../messaging/testing/fixtures';
import { failed, Notice, useNotice } from './notice';

test('the result of a backup is shown in its form, or in a toast if the form was closed, but not after signing out', async () => {
  setLocale('en');
  const toast = vi.fn();
  const services = { toast, session: {} } as unknown as Services;
  let tell = (_notice: ReturnType<typeof failed>) => {};
  function Form() {
    const [notice, setNotice] = useNotice();
    tell = setNotice;
    return <Notice notice={notice} />;
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => root.unmount());
  const show = (isOpen: boolean) =>
    root.render(
      <LocaleProvider>
        <AppContext value={{ store: messagingStore(), services }}>{isOpen ? <Form /> : 'elsewhere'}</AppContext>
      </LocaleProvider>,
    );
  const end = failed('common.storageFull');
  show(true);
  await vi.waitFor(() => {
    tell(end);
    expect(page.getByRole('alert').query()?.textContent).toBeTruthy();
  }, 60_000);
  const text = page.getByRole('alert').element().textContent;
  expect(toast).not.toHaveBeenCalled();
  show(false);
  await expect.element(page.getByText('elsewhere')).toBeVisible();
  tell(end);
  services.session = null;
  tell(end);
  expect(toast.mock.calls).toEqual([[text]]);
});
