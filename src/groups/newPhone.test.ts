/** A new phone reads what a busy group wrote while its owner had none, however far that lies before the keys that it is handed. */
import { expect, test } from 'vitest';
import { eventually, foundAndSeen, goOffline, goOnline, peopleInGroups, texts, write } from './testing/people';

const people = peopleInGroups();

const counted = (name: string, count: number) => Array.from({ length: count }, (_, i) => `${name} ${i}`);

test.each([260, 400, 1_000])('%i texts of one member', async (count) => {
  const [ann, bob, cal] = await people.friends('Ann', 'Bob', 'Cal');
  const lab = await foundAndSeen(ann, 'Family', [bob, cal]);
  await write(bob, lab, 'hi');
  for (const one of [ann, cal]) await eventually(() => expect(texts(one, lab)).toEqual(['hi']));
  const { contacts } = ann.store.get();
  const seedHex = await ann.services.session!.crypto.exportPrivateKey();
  ann.close();
  for (const text of counted('bob', count)) await write(bob, lab, text);
  await eventually(() => expect(texts(cal, lab)).toHaveLength(count + 1));
  await write(cal, lab, 'cal');
  const t = Date.now();
  const again = await people.start('Ann', { seedHex, contacts });
  await again.connect();
  await again.touch();
  const timer = setInterval(() => console.log(Date.now() - t, again.thread(lab).length, texts(again, lab).filter((x) => /^bob/.test(x)).length), 1000);
  await eventually(() => expect(texts(again, lab)).toEqual([...counted('bob', count), 'cal'])).finally(() => clearInterval(timer));
  console.log('took', Date.now() - t, again.toasts);
  void goOffline; void goOnline;
});
