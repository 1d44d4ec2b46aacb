/**
 * Sorts the test files so that slow ones start first. Started last, a slow file would run alone while the other cores are idle. Vitest
 * sorts by file size, but some small files take long. Tests with a database follow, then the many small files.
 */
import { BaseSequencer } from 'vitest/node';

const SLOW_TEST_FILES =
  /\/(siblings|away|twoUsers|hostileGateway|relayedFiles|fullMailbox|fullDisk|largeFiles|sendingFiles|scheduledMessages|dropped|groupKeys|lasting|firefox|doubleClicks|comingBack)\.test\.ts$/;

type Files = Parameters<BaseSequencer['sort']>[0];

export class SlowFirst extends BaseSequencer {
  override async sort(files: Files): Promise<Files> {
    const place = ({ project, moduleId }: Files[number]) =>
      project.config.sequence.groupOrder * 4 +
      (SLOW_TEST_FILES.test(moduleId) ? 0 : project.name === 'postgres' ? 1 : 2);
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}
