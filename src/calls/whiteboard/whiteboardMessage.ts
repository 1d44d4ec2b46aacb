/** What boards say to each other: one JSON text for each message. */
import { sameDid } from '../../foundation/did';
import { parseFields, readFields, readText } from '../../foundation/readers';
import type { Did, GroupId } from '../../foundation/records';

export type WhiteboardTool = 'pen' | 'rect' | 'circle' | 'eraser';
/** In pixels of the 1280 x 720 surface. */
export type WhiteboardPoint = { x: number; y: number; pressure: number };
export type WhiteboardStroke = {
  id: string;
  authorDid: Did;
  authorName: string;
  tool: WhiteboardTool;
  color: string;
  size: number;
  points: WhiteboardPoint[];
  createdAt: number;
};

/** `chatId` is the group of the meeting. */
export type WhiteboardSyncMessage = { chatId: GroupId } & (
  | { action: 'stroke_add'; stroke: WhiteboardStroke }
  | { action: 'stroke_undo'; strokeId: string }
  | { action: 'stroke_clear'; authorDid: Did }
);

/** From somebody in a meeting of `chatId`, who speaks for nobody else. */
export function readWhiteboardMessage(text: string, from: Did, chatId: GroupId): WhiteboardSyncMessage | null {
  const fields = parseFields(text);
  if (!fields || !sameDid(readText(fields.chatId), chatId)) return null;
  const author = readText(readFields(fields.stroke)?.authorDid ?? fields.authorDid);
  if (author && !sameDid(author, from)) return null;
  return { ...fields, chatId } as WhiteboardSyncMessage;
}
