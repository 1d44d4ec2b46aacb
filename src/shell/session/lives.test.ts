/*
 * Checks the order in which features start, take the lead, log in and are undone. Two fake
 * features write each step into one shared list, and `news` hands out what was added since it was
 * last called. The tests drive `createLives` through normal use, an end or an error in the middle
 * of starting, and an undo step that throws.
 */
import { expect, test, vi } from 'vitest';
import type { Life } from '../../foundation/features';
import { createLives } from './lives';

/** Creates two fake features. They note when each of their steps runs and is undone. */
function twoFeatures(changes: Partial<Record<'first' | 'second', Partial<Life>>> = {}) {
  const steps: string[] = [];
  const say = (step: string) => void steps.push(step);
  const feature = (name: 'first' | 'second'): Life => {
    const moment = (what: string) => () => {
      say(`${name} ${what}`);
      // Two undo functions per step show that the order is reversed within a feature too: "ending"
      // is returned last and so runs first.
      return [() => say(`${name} ${what} over`), () => say(`${name} ${what} ending`)];
    };
    return { start: moment('start'), lead: moment('lead'), login: moment('login'), ...changes[name] };
  };
  const lives = createLives([feature('first'), feature('second')]);
  // `splice(0)` empties the list, so each check sees only the steps since the previous one.
  return { lives, news: () => steps.splice(0), say };
}
const begins = (what: string) => [`first ${what}`, `second ${what}`];
const ends = (what: string) => [
  ...[`second ${what} ending`, `second ${what} over`],
  ...[`first ${what} ending`, `first ${what} over`],
];

test('when the session starts, when this tab takes the lead, and after each login, all features run their steps in the order of the list, and later undo them once, in reverse order', () => {
  const { lives, news } = twoFeatures();
  lives.start();
  // A tab starts without the lead, so this call changes nothing and must not undo or begin
  // anything. The second `lead(true)` below is ignored in the same way.
  lives.lead(false);
  expect(news()).toEqual(begins('start'));
  lives.lead(true);
  lives.lead(true);
  lives.login();
  expect(news()).toEqual([...begins('lead'), ...begins('login')]);
  // A login without a loss of the lead in between first undoes the steps of the previous login.
  lives.login();
  expect(news()).toEqual([...ends('login'), ...begins('login')]);
  // Another tab takes the lead, then this tab gets it back.
  lives.lead(false);
  expect(news()).toEqual([...ends('login'), ...ends('lead')]);
  lives.lead(true);
  lives.login();
  news();
  lives.end();
  expect(news()).toEqual([...ends('login'), ...ends('lead'), ...ends('start')]);
  // The undo lists are empty by now, and a login after the end breaks off before the first
  // feature.
  lives.end();
  lives.login();
  expect(news()).toEqual([]);
});

test('if the session ends or fails while features are starting, the features that have started are undone, and the others do not start', () => {
  const ending = twoFeatures({
    first: {
      start() {
        ending.say('first start');
        // The session ends before this step has returned its undo function, so `end` cannot know
        // of it yet. `begin` has to undo it afterwards.
        ending.lives.end();
        return [() => ending.say('first start over')];
      },
    },
  });
  ending.lives.start();
  expect(ending.news()).toEqual(['first start', 'first start over']);

  const failing = twoFeatures({
    second: {
      start() {
        throw new Error('no room');
      },
    },
  });
  // The error reaches the caller, and the undo functions of the first feature stay stored until
  // `end` is called.
  expect(failing.lives.start).toThrow('no room');
  failing.lives.end();
  expect(failing.news()).toEqual(['first start', 'first start ending', 'first start over']);
});

test('if one feature fails to undo its step, the other features still undo theirs', () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const { lives, news } = twoFeatures({
    second: {
      start: () => [
        () => {
          throw new Error('gone');
        },
      ],
    },
  });
  lives.start();
  news();
  // The second feature is undone first, so its error comes before the steps of the first feature,
  // which must still run.
  lives.end();
  expect(news()).toEqual(['first start ending', 'first start over']);
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();
});
