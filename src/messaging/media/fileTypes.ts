/** Which files may be sent. Nothing that a browser would run. */
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { bareMimeType, isUnsafeMimeType, MEDIA_MAX_BYTES } from '../../protocol/media';

const UNSAFE_ENDINGS = ['.svg', '.html', '.htm', '.xhtml', '.js', '.mjs'];
const PICTURE_ENDINGS = ['.jpg', '.jpeg', '.png', '.gif', '.webp', '.bmp', '.heic', '.heif', '.avif'];

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const FILE_TYPES = [
  ...['application/pdf', 'application/zip', 'application/x-zip-compressed', 'application/json'],
  ...['text/plain', 'text/markdown', 'text/csv'],
  ...['application/msword', `${OFFICE}.wordprocessingml.document`],
  ...['application/vnd.ms-excel', `${OFFICE}.spreadsheetml.sheet`],
  ...['application/vnd.ms-powerpoint', `${OFFICE}.presentationml.presentation`],
  ...['audio/mpeg', 'audio/mp4', 'audio/ogg', 'audio/webm', 'audio/wav', 'video/mp4', 'video/webm'],
];
const FILE_ENDINGS = [
  ...['.pdf', '.zip', '.txt', '.md', '.csv', '.json', '.doc', '.docx', '.xls', '.xlsx', '.ppt', '.pptx'],
  ...['.mp3', '.m4a', '.ogg', '.wav', '.webm', '.mp4'],
];

/** Films as cameras make them. They go from device to device, however short they are. */
const FILMS = ['video/quicktime', 'video/x-matroska', '.mov', '.mkv'];

/** A file field takes this as its `accept`. */
export const ACCEPTED_FILES = [...FILE_TYPES, ...FILE_ENDINGS, ...FILMS].join(',');

type Named = Pick<File, 'name' | 'type' | 'size'>;

/** In lower case, with its dot; empty when there is none. */
const endingOf = (name: string) => /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? '';

/** Some systems give a photo no type. */
export const isPicture = ({ name, type }: Named): boolean =>
  !isUnsafeMimeType(type) && (bareMimeType(type).startsWith('image/') || PICTURE_ENDINGS.includes(endingOf(name)));

export const tooLarge = (): Error =>
  new ErrorForUser('mediaErr.tooLarge', { mb: Math.floor(MEDIA_MAX_BYTES / 1_048_576) });

const isTooLarge = (file: Named): boolean => !isPicture(file) && file.size > MEDIA_MAX_BYTES;

/** What the gateway does not take, and another device does. Pictures are made smaller instead. */
export const goesDirectly = (file: Named): boolean =>
  isTooLarge(file) || FILMS.includes(bareMimeType(file.type)) || FILMS.includes(endingOf(file.name));

/** Fails with a text for the user. Pictures may be of any size: they are made smaller. */
export function checkFile(file: Named): void {
  const [type, ending] = [bareMimeType(file.type), endingOf(file.name)];
  const isKnown = FILE_TYPES.includes(type) || FILE_ENDINGS.includes(ending) || isPicture(file);
  if (isUnsafeMimeType(type) || UNSAFE_ENDINGS.includes(ending) || !isKnown) throw new ErrorForUser('mediaErr.badType');
  if (isTooLarge(file)) throw tooLarge();
}
