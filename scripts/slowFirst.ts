/**
 * Vitest begins with the longest files, and where it has not run before it takes the largest for those. Some say little and take long:
 * begun last, they leave all other cores idle. So do the tests with a database, which the many small files can make up for.
 */
import { BaseSequencer } from 'vitest/node';

const SLOW =
  /\/(siblings|away|twoUsers|hostileGateway|relayedFiles|fullMailbox|fullDisk|largeFiles|sendingFiles|scheduledMessages|dropped|groupKeys|lasting|firefox|doubleClicks|comingBack)\.test\.ts$/;

type Files = Parameters<BaseSequencer['sort']>[0];

export class SlowFirst extends BaseSequencer {
  override async sort(files: Files): Promise<Files> {
    const place = ({ project, moduleId }: Files[number]) =>
      project.config.sequence.groupOrder * 4 + (SLOW.test(moduleId) ? 0 : project.name === 'postgres' ? 1 : 2);
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}
