import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { AppContext, type Services } from '../../foundation/app';
import { shellStore } from '../testing/shellStore';
import { TAPPABLE_WHILE_MESSAGES_LOAD_PROPS, useDeferredTaps } from './useDeferredTaps';

test('while messages are loading, the user can open chats; their last other action, such as a tap or a sent message, takes effect after loading, unless they open a chat or type on after it', async () => {
  const store = shellStore({ storedStateLoaded: false });
  const done: string[] = [];
  const note = (what: string) => () => void done.push(what);
  function Screen() {
    return (
      <main {...useDeferredTaps()}>
        <button type="button" onClick={note('chat')} {...TAPPABLE_WHILE_MESSAGES_LOAD_PROPS}>
          Chat
        </button>
        <button type="button" onClick={note('delete')}>
          Delete
        </button>
        <textarea aria-label="Text" onKeyDown={({ key }) => key === 'Enter' && done.push('send')} />
      </main>
    );
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => root.unmount());
  root.render(
    <AppContext value={{ store, services: {} as Services }}>
      <Screen />
    </AppContext>,
  );
  await page.getByRole('button', { name: 'Delete' }).click();
  await page.getByRole('button', { name: 'Chat' }).click();
  await userEvent.type(page.getByLabelText('Text'), 'hello{Enter}');
  expect(done).toEqual(['chat']);
  await expect.element(page.getByLabelText('Text')).toHaveValue('hello');

  store.set('storedStateLoaded', true);
  await expect.poll(() => done).toEqual(['chat', 'send']);
  await page.getByRole('button', { name: 'Delete' }).click();
  expect(done).toEqual(['chat', 'send', 'delete']);

  // While messages are loading, the user presses Enter and types on. Sending the text after loading would send half a sentence.
  store.set('storedStateLoaded', false);
  await userEvent.type(page.getByLabelText('Text'), '{Enter}and');
  store.set('storedStateLoaded', true);
  await page.getByRole('button', { name: 'Chat' }).click();
  expect(done.slice(3)).toEqual(['chat']);
});
