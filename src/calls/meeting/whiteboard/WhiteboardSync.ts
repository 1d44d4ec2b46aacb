/**
 * The strokes on the board of one group, kept while its meeting or its screen is open. Members send all of them to a member who joins
 * later or reconnects. Each stroke has an id and a time, so all devices show the same strokes in the same order.
 */
import type { Did, GroupId } from '../../../foundation/records';
import { strokesFrom } from './strokePoints';
import type { WhiteboardStroke, WhiteboardSyncMessage } from './whiteboardMessage';

/** One author with more than this might fill the memory of all others. */
const MOST_STROKES = 5_000;
const MOST_POINTS_IN_ALL = 250_000;

export type WhiteboardUser = {
  /** As the user is called at that moment. */
  getMe(): { did: Did; name: string };
  now(): number;
};
/** Messages dated further ahead are ignored, because the strokes after them could not get a later time. */
const MOST_AHEAD_MS = 86_400_000;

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
  /** Strokes from before this time stay deleted, even if another member sends them again. */
  let clearedAt = -1;
  /** The meeting and the screen. */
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
    if (own.length >= MOST_STROKES || points > MOST_POINTS_IN_ALL) return elements;
    const at = others.findLastIndex(({ createdAt }) => createdAt <= stroke.createdAt) + 1;
    return [...others.slice(0, at), stroke, ...others.slice(at)];
  }

  /** Later than all that stands there, even if another device's clock is ahead. */
  const nextTime = () => Math.max(now(), clearedAt + 1, (elements.at(-1)?.createdAt ?? 0) + 1);

  function take(message: WhiteboardSyncMessage) {
    if (timeOf(message) > now() + MOST_AHEAD_MS) return;
    if (message.action === 'stroke_add') elements = withStroke(message.stroke);
    else if (message.action === 'stroke_clear') {
      clearedAt = Math.max(clearedAt, message.createdAt);
      elements = elements.filter(({ createdAt }) => createdAt > clearedAt);
    } else elements = elements.filter(({ id }) => id !== message.strokeId);
    for (const listener of listeners) listener();
  }

  return {
    /** Starts to hear what is drawn. Returns the undo: the board is empty once nobody uses it any more. */
    open(): () => void {
      if (!users++) stopHearing = hub.subscribe(chatId, take);
      return () => {
        if (--users) return;
        stopHearing();
        [elements, clearedAt] = [[], -1];
      };
    },

    /**
     * For a member who has just connected. It is sent under the user's own name, because members may not speak for others. Several
     * members send the same strokes; the receiver drops duplicates by their ids.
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

    /** The same list until something changes. */
    getElements: (): readonly WhiteboardStroke[] => elements,

    /** Returns the undo. */
    onChange(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },

    /**
     * What a pointer drew from its press to its end. The board hears of it as all others do. False when there is no room for it: then
     * nobody hears of it.
     */
    addElement({ tool, color, size, points }: Pick<WhiteboardStroke, 'tool' | 'color' | 'size' | 'points'>): boolean {
      const me = getMe();
      for (const part of strokesFrom(tool, points)) {
        const id = `el-${now()}-${Math.random().toString(36).slice(2, 7)}`;
        const author = { authorDid: me.did, authorName: me.name, createdAt: nextTime() };
        const stroke = { id, ...author, tool, color, size, points: part };
        if (withStroke(stroke) === elements) return false;
        hub.broadcastLocal({ chatId, action: 'stroke_add', stroke });
      }
      return true;
    },

    /** Clears the board for everybody. */
    clearCanvas: (): void =>
      hub.broadcastLocal({ chatId, action: 'stroke_clear', authorDid: getMe().did, createdAt: nextTime() }),
  };
}
