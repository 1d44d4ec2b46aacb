/** The JSON messages between whiteboards, and the code that reads and checks them. */
import { normalizeDid, sameDid } from '../../../foundation/did';
import { readNickname } from '../../../foundation/nickname';
import {
  type Fields,
  numberInRange,
  parseFields,
  readFields,
  readFilledText,
  readList,
  readNumber,
  readOneOf,
  readText,
  readTime,
} from '../../../foundation/readers';
import type { Did, GroupId } from '../../../foundation/records';

export const WHITEBOARD_TOOLS = ['pen', 'rect', 'circle', 'eraser'] as const;
export type WhiteboardTool = (typeof WHITEBOARD_TOOLS)[number];
/** `x` and `y` are pixels of the whiteboard, which has 1280 x 720. */
export type WhiteboardPoint = { x: number; y: number; pressure: number };
export type WhiteboardStroke = {
  id: string;
  authorDid: Did;
  authorName: string;
  tool: WhiteboardTool;
  color: string;
  /** Width of the line in pixels of the whiteboard. */
  size: number;
  points: readonly WhiteboardPoint[];
  /** The time of the stroke. Later strokes are drawn above earlier ones. */
  createdAt: number;
};

/** The messages that the whiteboards of a group's members send each other. `chatId` is the DID of the group. */
export type WhiteboardSyncMessage = { chatId: GroupId } & (
  | { action: 'stroke_add'; stroke: WhiteboardStroke }
  | { action: 'stroke_undo'; strokeId: string }
  | { action: 'stroke_clear'; authorDid: Did; createdAt: number }
);

/** The most points of one stroke. A data channel refuses messages of 262,144 bytes, and each point takes about 40. */
export const SPLIT_WHITEBOARD_STROKES_AFTER_POINTS = 5_000;
const WHITEBOARD_STROKE_ID_CUT_TO_LENGTH = 64;
const MAX_RECEIVED_WHITEBOARD_STROKE_WIDTH_PX = 64;
const HEX_COLOR_PATTERN = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i;

/** Reads a message from a participant of the meeting of `chatId`. Returns null if it is invalid or claims to be from somebody else. */
export function readWhiteboardMessage(text: string, from: Did, chatId: GroupId): WhiteboardSyncMessage | null {
  const fields = parseFields(text);
  if (!fields || !sameDid(readText(fields.chatId), chatId)) return null;
  const authorDid = normalizeDid(from);
  const speaksFor = (author: unknown) => author === undefined || sameDid(readText(author), authorDid);
  if (fields.action === 'stroke_add') {
    const given = readFields(fields.stroke);
    const stroke = given && speaksFor(given.authorDid) ? readStroke(given, authorDid) : null;
    return stroke && { chatId, action: 'stroke_add', stroke };
  }
  if (!speaksFor(fields.authorDid ?? fields.requesterDid)) return null;
  if (fields.action === 'stroke_clear') {
    const createdAt = readTime(fields.createdAt);
    return createdAt === undefined ? null : { chatId, action: 'stroke_clear', authorDid, createdAt };
  }
  const strokeId =
    fields.action === 'stroke_undo' && readFilledText(fields.strokeId, WHITEBOARD_STROKE_ID_CUT_TO_LENGTH);
  return strokeId ? { chatId, action: 'stroke_undo', strokeId } : null;
}

function readStroke(fields: Fields, authorDid: Did): WhiteboardStroke | null {
  const id = readFilledText(fields.id, WHITEBOARD_STROKE_ID_CUT_TO_LENGTH);
  const tool = readOneOf(fields.tool ?? 'pen', WHITEBOARD_TOOLS);
  const color = readText(fields.color);
  const size = numberInRange(fields.size, 0, MAX_RECEIVED_WHITEBOARD_STROKE_WIDTH_PX);
  const points = readList(fields.points, SPLIT_WHITEBOARD_STROKES_AFTER_POINTS, readPoint);
  if (!id || !tool || !color || !HEX_COLOR_PATTERN.test(color) || !size) return null;
  // A stroke with an invalid point is refused, because leaving out the point would change its shape.
  if (!points || points.length < (fields.points as unknown[]).length) return null;
  const authorName = readNickname(fields.authorName) ?? '';
  return { id, authorDid, authorName, tool, color, size, points, createdAt: readTime(fields.createdAt) ?? 0 };
}

function readPoint(value: unknown): WhiteboardPoint | null {
  const fields = readFields(value);
  const [x, y] = [readNumber(fields?.x), readNumber(fields?.y)];
  return x === undefined || y === undefined ? null : { x, y, pressure: readNumber(fields?.pressure) ?? 0 };
}
