/** What boards say to each other: one JSON text for each message. */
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
/** In pixels of the 1280 x 720 surface. */
export type WhiteboardPoint = { x: number; y: number; pressure: number };
export type WhiteboardStroke = {
  id: string;
  authorDid: Did;
  authorName: string;
  tool: WhiteboardTool;
  color: string;
  /** The width of its line. */
  size: number;
  points: readonly WhiteboardPoint[];
  /** A later stroke covers an earlier one. */
  createdAt: number;
};

/** `chatId` is the group of the meeting. */
export type WhiteboardSyncMessage = { chatId: GroupId } & (
  | { action: 'stroke_add'; stroke: WhiteboardStroke }
  | { action: 'stroke_undo'; strokeId: string }
  | { action: 'stroke_clear'; authorDid: Did; createdAt: number }
);

/** One stroke has no more points: a data channel refuses messages of 262,144 bytes, and each point takes some 40. */
export const MOST_POINTS = 5_000;
const MOST_ID = 64;
const WIDEST = 64;
const HEX_COLOR = /^#(?:[0-9a-f]{3}|[0-9a-f]{6})$/i;

/** From somebody in a meeting of `chatId`, who speaks for nobody else. */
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
  const strokeId = fields.action === 'stroke_undo' && readFilledText(fields.strokeId, MOST_ID);
  return strokeId ? { chatId, action: 'stroke_undo', strokeId } : null;
}

function readStroke(fields: Fields, authorDid: Did): WhiteboardStroke | null {
  const id = readFilledText(fields.id, MOST_ID);
  const tool = readOneOf(fields.tool ?? 'pen', WHITEBOARD_TOOLS);
  const color = readText(fields.color);
  const size = numberInRange(fields.size, 0, WIDEST);
  const points = readList(fields.points, MOST_POINTS, readPoint);
  if (!id || !tool || !color || !HEX_COLOR.test(color) || !size) return null;
  // One that is missing would make another line of it.
  if (!points || points.length < (fields.points as unknown[]).length) return null;
  const authorName = readNickname(fields.authorName) ?? '';
  return { id, authorDid, authorName, tool, color, size, points, createdAt: readTime(fields.createdAt) ?? 0 };
}

function readPoint(value: unknown): WhiteboardPoint | null {
  const fields = readFields(value);
  const [x, y] = [readNumber(fields?.x), readNumber(fields?.y)];
  return x === undefined || y === undefined ? null : { x, y, pressure: readNumber(fields?.pressure) ?? 0 };
}
