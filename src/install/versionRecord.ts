/** Which build runs here, and which one is newer. */
import { buildSettings } from '../device/buildSettings';
import { parseFields, readFields, readFilledText, readText, readTime } from '../foundation/readers';

/** As "/version.json" tells it, and the page of each build itself. */
export type VersionRecord = {
  version: string;
  /** The same for all gateways that built the same sources, each at its time. Nothing where none was built, as in development. */
  build: string;
  /** 0 when it is not known. */
  buildTime: number;
  /** One line about what is new, in both languages. */
  releaseNote: string;
  releaseNoteEn: string;
  /** The package for Android, and its SHA-256 in hex. */
  apkUrl: string;
  apkSha256: string;
};

/** A later build of the same version is another one. */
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

const here = globalThis.document?.querySelector<HTMLMetaElement>('meta[name="halvex-build"]')?.content;

/** The build that this page belongs to. */
export const BUILD_VERSION_INFO: VersionRecord = readVersionRecord(parseFields(here ?? '')) ?? {
  ...{ version: '0', build: '', buildTime: 0, releaseNote: '', releaseNoteEn: '', apkUrl: '', apkSha256: '' },
};

/** Major, minor, patch, and the number of a repair such as "-r2" or "-patch3". Other words name editions and count nothing. */
function parseVersion(version: string): number[] {
  const [numbers = '', ...suffixes] = version.replace(/^v/i, '').trim().split('-');
  const [major, minor, patch] = numbers.split('.').map((part) => Number.parseInt(part, 10) || 0);
  const repair = /(?:patch|p|rev|r)(\d+)/i.exec(suffixes.join('-'))?.[1];
  return [major ?? 0, minor ?? 0, patch ?? 0, Number(repair ?? 0)];
}

/** Files of one build may tell times that lie a little apart. */
const SAME_BUILD_MS = 10_000;

export function isNewerVersion(remote: VersionRecord, local: VersionRecord): boolean {
  if (remote.build && remote.build === local.build) return false;
  const [ours, theirs] = [parseVersion(local.version), parseVersion(remote.version)];
  const at = theirs.findIndex((number, i) => number !== ours[i]);
  if (at >= 0) return theirs[at]! > ours[at]!;
  return local.buildTime > 0 && remote.buildTime - local.buildTime > SAME_BUILD_MS;
}
