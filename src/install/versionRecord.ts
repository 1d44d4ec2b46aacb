/** The version of the running app, and how to tell which of two versions is newer. */
import { buildSettings } from '../device/buildSettings';
import { parseFields, readFields, readFilledText, readText, readTime } from '../foundation/readers';

/** A version of the app, as the file "/version.json" and the page of each build describe it. */
export type VersionRecord = {
  version: string;
  /** The id of the build. It is the same for all gateways that have built the same sources. Empty in development. */
  build: string;
  /** The time at which this build of the app was made. 0 if that is unknown. */
  buildTime: number;
  /** A line in Chinese about what is new in this version. `releaseNoteEn` is the same in English. */
  releaseNote: string;
  releaseNoteEn: string;
  /** The address of the package for Android. `apkSha256` is its SHA-256 hash in hex. */
  apkUrl: string;
  apkSha256: string;
};

/** Names a build, to tell it from others. Two builds of the same version have different names, unless they have the same sources. */
export const buildName = ({ build, version, buildTime }: VersionRecord): string => build || `${version} ${buildTime}`;

export function readVersionRecord(value: unknown): VersionRecord | null {
  const fields = readFields(value);
  const version = readFilledText(fields?.version, 60);
  if (!fields || !version) return null;
  return {
    version,
    build: readText(fields.build, 40) ?? '',
    buildTime: readTime(fields.buildTime) ?? 0,
    releaseNote: readText(fields.releaseNote, 200) ?? '',
    releaseNoteEn: readText(fields.releaseNoteEn, 200) ?? '',
    apkUrl: readFilledText(fields.apkUrl, 2_000) ?? buildSettings.updatePackageUrl,
    apkSha256: readText(fields.apkSha256, 100) ?? '',
  };
}

const ownVersionText = globalThis.document?.querySelector<HTMLMetaElement>('meta[name="halvex-build"]')?.content;

/** The version of the app to which this page belongs. */
export const BUILD_VERSION_INFO: VersionRecord = readVersionRecord(parseFields(ownVersionText ?? '')) ?? {
  ...{ version: '0', build: '', buildTime: 0, releaseNote: '', releaseNoteEn: '', apkUrl: '', apkSha256: '' },
};

/**
 * The numbers of a version: major, minor, patch, and that of a repair such as "-r2" or "-patch3". Other words in a version do not count.
 */
function parseVersion(version: string): number[] {
  const [numbers = '', ...suffixes] = version.replace(/^v/i, '').trim().split('-');
  const [major, minor, patch] = numbers.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const repair = /(?:patch|p|rev|r)(\d+)/i.exec(suffixes.join('-'))?.[1];
  return [major ?? 0, minor ?? 0, patch ?? 0, Number(repair ?? 0)];
}

/**
 * The files of one build may differ this much in their build times. So a build whose time is only this much later is not a newer version.
 */
const MAX_TIMESTAMP_DIFFERENCE_WITHIN_ONE_APP_BUILD_MS = 10_000;

export function isNewerVersion(remote: VersionRecord, local: VersionRecord): boolean {
  if (remote.build && remote.build === local.build) return false;
  const [ours, theirs] = [parseVersion(local.version), parseVersion(remote.version)];
  const at = theirs.findIndex((number, i) => number !== ours[i]);
  if (at >= 0) return theirs[at]! > ours[at]!;
  return local.buildTime > 0 && remote.buildTime - local.buildTime > MAX_TIMESTAMP_DIFFERENCE_WITHIN_ONE_APP_BUILD_MS;
}
