import type { Page } from 'playwright';
import type { SheetName } from '../../src/foundation/sheets';
import { appIn } from '../appInPage';
import type { Person } from '../testApp';

/** A friend whose app is open, and the name of a group in which the friend is a member. */
export type About = { friend: Person; group: string };

export type Task = {
  /**
   * Prepares the app for the user action that is tested next. The list of chats is open, and the device and the gateway still work
   * normally.
   */
  prepare?(page: Page, about: About): Promise<unknown>;
  act(page: Page, about: About): Promise<unknown>;
  /** Ends the call or meeting that the tested user action has started. */
  end?(page: Page, about: About): Promise<unknown>;
  /** The words with which the screen reports success. */
  done?: string;
  /** `without` names what the app cannot use during the test, such as space on the disk. The screen must then show the text `refusal`. */
  without: string;
  refusal: string;
  /**
   * Checks whether the user action has really succeeded. The test compares this with what the screen has reported, also after a reload.
   * Without this function, the test believes the screen.
   */
  isDone?(page: Page): Promise<boolean>;
};

export type Tasks = Readonly<Record<string, Task>>;

export const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
/** Whether a chat has a message with this text that has not failed. */
export const hasRow = async (page: Page, text: string) =>
  (await appIn(page)).evaluate(
    ({ store }, text) =>
      Object.values(store.get().conversations)
        .flat()
        .some((row) => row.status !== 'failed' && row.text.includes(text)),
    text,
  );
export const isStored = (page: Page, name: string, text: string) =>
  page.evaluate(([name, text]) => localStorage.getItem(name!)?.includes(text!) === true, [name, text]);

/** Opens a sheet. If the sheet is about a group, it shows the one whose chat is open. */
export const openSheet = async (page: Page, name: SheetName) =>
  (await appIn(page)).evaluate(({ store }, name) => {
    const groupId = store.get().activeContactDid;
    store.set('openSheets', [{ id: 1, name, about: { groupId, chatId: groupId, chatName: 'Hikes' } } as never]);
  }, name);

export const COPY_FAILED_TEXT = 'Copy failed — long-press to select manually';
export const DISK_FULL_TEXT = 'This device has no room left. Free some space first';
