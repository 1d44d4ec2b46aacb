/** Which files may be sent. Types that a browser would execute are refused. */
import { ErrorForUser } from '../../foundation/ErrorForUser';
import { bareMimeType, isUnsafeMimeType, MEDIA_MAX_BYTES } from '../../protocol/media';

const UNSAFE_FILE_EXTENSIONS = ['.svg', '.html', '.htm', '.xhtml', '.js', '.mjs'];
const PICTURE_FILE_EXTENSIONS = ['.jpg', '.jpeg', '.png', '.gif', '.webp', '.bmp', '.heic', '.heif', '.avif'];

const OFFICE_MIME_TYPE_PREFIX = 'application/vnd.openxmlformats-officedocument';
const MIME_TYPES_ALLOWED_FOR_SENDING = [
  ...['application/pdf', 'application/zip', 'application/x-zip-compressed', 'application/json'],
  ...['text/plain', 'text/markdown', 'text/csv'],
  ...['application/msword', `${OFFICE_MIME_TYPE_PREFIX}.wordprocessingml.document`],
  ...['application/vnd.ms-excel', `${OFFICE_MIME_TYPE_PREFIX}.spreadsheetml.sheet`],
  ...['application/vnd.ms-powerpoint', `${OFFICE_MIME_TYPE_PREFIX}.presentationml.presentation`],
  ...['audio/mpeg', 'audio/mp4', 'audio/ogg', 'audio/webm', 'audio/wav', 'video/mp4', 'video/webm'],
];
const FILE_EXTENSIONS_ALLOWED_EVEN_WITH_UNKNOWN_MIME_TYPE = [
  ...['.pdf', '.zip', '.txt', '.md', '.csv', '.json', '.doc', '.docx', '.xls', '.xlsx', '.ppt', '.pptx'],
  ...['.mp3', '.m4a', '.ogg', '.wav', '.webm', '.mp4'],
];

/** Formats of videos from cameras. Such videos are always sent from device to device, even small ones. */
const VIDEO_TYPES_ALWAYS_SENT_DEVICE_TO_DEVICE = ['video/quicktime', 'video/x-matroska', '.mov', '.mkv'];

/** The file types for the `accept` attribute of file inputs. */
export const FILE_TYPES_ACCEPTED_BY_FILE_INPUT = [
  ...MIME_TYPES_ALLOWED_FOR_SENDING,
  ...FILE_EXTENSIONS_ALLOWED_EVEN_WITH_UNKNOWN_MIME_TYPE,
  ...VIDEO_TYPES_ALWAYS_SENT_DEVICE_TO_DEVICE,
].join(',');

type Named = Pick<File, 'name' | 'type' | 'size'>;

/** The extension of a file name in lower case, with its dot; empty if there is none. */
const endingOf = (name: string) => /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? '';

/** Whether a file is a picture. Also looks at the file name, because some systems give photos no type. */
export const isPicture = ({ name, type }: Named): boolean =>
  !isUnsafeMimeType(type) &&
  (bareMimeType(type).startsWith('image/') || PICTURE_FILE_EXTENSIONS.includes(endingOf(name)));

export const tooLarge = (): Error =>
  new ErrorForUser('mediaErr.tooLarge', { mb: Math.floor(MEDIA_MAX_BYTES / 1_048_576) });

const isTooLarge = (file: Named): boolean => !isPicture(file) && file.size > MEDIA_MAX_BYTES;

/**
 * True for files that go from device to device: those that are too large for the gateway, and videos from cameras. Pictures are made
 * smaller instead.
 */
export const goesDirectly = (file: Named): boolean =>
  isTooLarge(file) ||
  VIDEO_TYPES_ALWAYS_SENT_DEVICE_TO_DEVICE.includes(bareMimeType(file.type)) ||
  VIDEO_TYPES_ALWAYS_SENT_DEVICE_TO_DEVICE.includes(endingOf(file.name));

/** Throws an error with a text for the user if a file may not be sent. Pictures may have any size, because they are made smaller. */
export function checkFile(file: Named): void {
  const [type, ending] = [bareMimeType(file.type), endingOf(file.name)];
  const isKnown =
    MIME_TYPES_ALLOWED_FOR_SENDING.includes(type) ||
    FILE_EXTENSIONS_ALLOWED_EVEN_WITH_UNKNOWN_MIME_TYPE.includes(ending) ||
    isPicture(file);
  if (isUnsafeMimeType(type) || UNSAFE_FILE_EXTENSIONS.includes(ending) || !isKnown)
    throw new ErrorForUser('mediaErr.badType');
  if (isTooLarge(file)) throw tooLarge();
}
