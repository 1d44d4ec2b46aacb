import type { Page } from 'playwright';
import type { SheetName } from '../../src/foundation/sheets';
import { appIn } from '../appInPage';
import type { Person } from '../testApp';

/** A friend whose app is open, and the name of a group in which the friend is a member. */
export type About = { friend: Person; group: string };

export type Task = {
  /** Brings the app into the state that the task needs, before anything is refused. Starts from the list of chats. */
  prepare?(page: Page, about: About): Promise<unknown>;
  /** Does all steps of the task, up to the last click. */
  act(page: Page, about: About): Promise<unknown>;
  /** Ends a call or meeting that the task has started, after the test has checked the screen. */
  end?(page: Page, about: About): Promise<unknown>;
  /** The words with which the screen reports success. */
  done?: string;
  /** What the task needs, and the test refuses. `refusal` is the text that the screen must then show. */
  without: string;
  refusal: string;
  /**
   * Checks after a reload whether the task has really succeeded. Called if the screen reports success although something was refused.
   * Without this function, the test believes the screen.
   */
  isDone?(page: Page): Promise<boolean>;
};

export type Tasks = Readonly<Record<string, Task>>;

export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
export const hasRow = (text: string) => async (page: Page) =>
  (await appIn(page)).evaluate(
    ({ store }, text) =>
      Object.values(store.get().conversations).some((rows) => rows.some((row) => row.text.includes(text))),
    text,
  );
export const isStored = (name: string, text: string) => (page: Page) =>
  page.evaluate(([name, text]) => localStorage.getItem(name!)?.includes(text!) === true, [name, text]);

/** Opens a sheet. Some sheets are about the group whose chat is open. */
export const openSheet = async (page: Page, name: SheetName) =>
  (await appIn(page)).evaluate(({ store }, name) => {
    const groupId = store.get().activeContactDid;
    store.set('openSheets', [{ id: 1, name, about: { groupId, chatId: groupId, chatName: 'Hikes' } } as never]);
  }, name);

export const COPY_FAILED_TEXT = 'Copy failed — long-press to select manually';
export const DISK_FULL_TEXT = 'This device has no room left. Free some space first';
