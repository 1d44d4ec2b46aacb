import type { Page } from 'playwright';
import type { SheetName } from '../../src/foundation/sheets';
import { appIn } from '../appInPage';
import type { Person } from '../testApp';

/** The friend has their app open, and is in the group. */
export type About = { friend: Person; group: string };

export type Task = {
  /** While nothing is refused yet. Begins at the list of chats. */
  prepare?(page: Page, about: About): Promise<unknown>;
  /** Up to the last press. */
  act(page: Page, about: About): Promise<unknown>;
  /** Once the screen was read, for what would go on. */
  end?(page: Page, about: About): Promise<unknown>;
  /** What the screen says once it is done. */
  done?: string;
  /** What it cannot do without, and what the screen says when that is refused. */
  without: string;
  refusal: string;
  /** Whether it is done after all, as the next page finds it. Where nothing can be found, it is done when nothing was refused. */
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

/** Some are about the group whose thread is open. */
export const openSheet = async (page: Page, name: SheetName) =>
  (await appIn(page)).evaluate(({ store }, name) => {
    const groupId = store.get().activeContactDid;
    store.set('openSheets', [{ id: 1, name, about: { groupId, chatId: groupId, chatName: 'Hikes' } } as never]);
  }, name);

export const COPY_FAILED = 'Copy failed — long-press to select manually';
export const NO_ROOM = 'This device has no room left. Free some space first';
