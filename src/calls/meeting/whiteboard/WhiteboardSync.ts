/**
 * The strokes on the whiteboard of one group. They are kept while the group's meeting or the whiteboard screen is open. Members send all
 * strokes to a member who joins later or reconnects. Each stroke has an id and a time, so all devices show the same strokes in the same
 * order.
 */
import type { Did, GroupId } from '../../../foundation/records';
import { splitIntoStrokes } from './strokePoints';
import type { WhiteboardStroke, WhiteboardSyncMessage } from './whiteboardMessage';

/** Limits for the whiteboard strokes of one author, so that nobody can fill the memory of the other devices. */
const MAX_WHITEBOARD_STROKES_PER_AUTHOR = 5_000;
const MAX_WHITEBOARD_STROKE_POINTS_PER_AUTHOR = 250_000;

export type WhiteboardUser = {
  /** Returns the user's current name and DID. */
  getMe(): { did: Did; name: string };
  now(): number;
};
/**
 * Whiteboard messages whose time is further in the future than this are ignored. Otherwise all later strokes would have to get an even
 * later time.
 */
const IGNORE_WHITEBOARD_MESSAGES_FURTHER_IN_FUTURE_THAN_MS = 86_400_000;

function timeOf(message: WhiteboardSyncMessage): number {
  if (message.action === 'stroke_add') return message.stroke.createdAt;
  return message.action === 'stroke_clear' ? message.createdAt : 0;
}

type Deps = WhiteboardUser & {
  hub: {
    subscribe(chatId: GroupId, listener: (message: WhiteboardSyncMessage) => void): () => void;
    broadcastLocal(message: WhiteboardSyncMessage): void;
  };
  chatId: GroupId;
};

export type WhiteboardSync = ReturnType<typeof createWhiteboardSync>;

export function createWhiteboardSync({ hub, chatId, getMe, now }: Deps) {
  let elements: readonly WhiteboardStroke[] = [];
  /** The time at which the whiteboard was last cleared. Earlier strokes stay deleted, even if another member sends them again. */
  let clearedAt = -1;
  /** How many parts of the app use the whiteboard now: its group's meeting, the open whiteboard screen, or both. */
  let users = 0;
  let stopHearing = () => {};
  const listeners = new Set<() => void>();

  function withStroke(stroke: WhiteboardStroke): readonly WhiteboardStroke[] {
    const known = elements.find(({ id }) => id === stroke.id);
    if (known && (known.authorDid !== stroke.authorDid || known.createdAt >= stroke.createdAt)) return elements;
    if (stroke.createdAt <= clearedAt) return elements;
    const others = known ? elements.filter((element) => element !== known) : elements;
    const own = others.filter(({ authorDid }) => authorDid === stroke.authorDid);
    const points = own.reduce((sum, element) => sum + element.points.length, stroke.points.length);
    if (own.length >= MAX_WHITEBOARD_STROKES_PER_AUTHOR || points > MAX_WHITEBOARD_STROKE_POINTS_PER_AUTHOR)
      return elements;
    const at = others.findLastIndex(({ createdAt }) => createdAt <= stroke.createdAt) + 1;
    return [...others.slice(0, at), stroke, ...others.slice(at)];
  }

  /** The time for a new stroke. It is later than that of all strokes on the whiteboard, even if another device's clock is ahead. */
  const nextTime = () => Math.max(now(), clearedAt + 1, (elements.at(-1)?.createdAt ?? 0) + 1);

  function applyMessage(message: WhiteboardSyncMessage) {
    if (timeOf(message) > now() + IGNORE_WHITEBOARD_MESSAGES_FURTHER_IN_FUTURE_THAN_MS) return;
    if (message.action === 'stroke_add') elements = withStroke(message.stroke);
    else if (message.action === 'stroke_clear') {
      clearedAt = Math.max(clearedAt, message.createdAt);
      elements = elements.filter(({ createdAt }) => createdAt > clearedAt);
    } else elements = elements.filter(({ id }) => id !== message.strokeId);
    for (const listener of listeners) listener();
  }

  return {
    /**
     * Keeps the whiteboard in use, so that it receives strokes. Returns the function that ends this use. When nothing uses the whiteboard
     * any more, it is cleared.
     */
    open(): () => void {
      if (!users++) stopHearing = hub.subscribe(chatId, applyMessage);
      return () => {
        if (--users) return;
        stopHearing();
        [elements, clearedAt] = [[], -1];
      };
    },

    /**
     * The messages that bring the whole whiteboard to a member who has just connected. All strokes carry the user's own name, because
     * members may not send strokes in the name of others. Several members send the same strokes, and the receiver discards duplicates by
     * their ids.
     */
    getHistory(): WhiteboardSyncMessage[] {
      const { did: authorDid, name: authorName } = getMe();
      const cleared = { chatId, action: 'stroke_clear', authorDid, createdAt: clearedAt } as const;
      const strokes = elements.map((stroke) => ({ ...stroke, authorDid, authorName }));
      return [
        ...(clearedAt < 0 ? [] : [cleared]),
        ...strokes.map((stroke) => ({ chatId, action: 'stroke_add', stroke }) as const),
      ];
    },

    /** All strokes on the whiteboard. Returns the same array until something changes. */
    getElements: (): readonly WhiteboardStroke[] => elements,

    /** Calls `listener` whenever the strokes change. Returns the function that removes it. */
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /**
     * Adds what the user drew from pressing the pointer to releasing it. Returns false if the user has reached the limit of strokes for one
     * author. What exceeds the limit is not sent.
     */
    addElement({ tool, color, size, points }: Pick<WhiteboardStroke, 'tool' | 'color' | 'size' | 'points'>): boolean {
      const me = getMe();
      for (const part of splitIntoStrokes(tool, points)) {
        const id = `el-${now()}-${Math.random().toString(36).slice(2, 7)}`;
        const author = { authorDid: me.did, authorName: me.name, createdAt: nextTime() };
        const stroke = { id, ...author, tool, color, size, points: part };
        if (withStroke(stroke) === elements) return false;
        hub.broadcastLocal({ chatId, action: 'stroke_add', stroke });
      }
      return true;
    },

    /** Clears the whiteboard for everybody. */
    clearCanvas: (): void =>
      hub.broadcastLocal({ chatId, action: 'stroke_clear', authorDid: getMe().did, createdAt: nextTime() }),
  };
}
