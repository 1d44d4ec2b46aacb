/**
 * What stands on one open board. It begins empty: nobody is sent what was drawn before. Each device keeps the strokes in the order
 * in which it hears of them, its own included.
 */
import type { Did, GroupId } from '../../../foundation/records';
import { strokesFrom } from './strokePoints';
import type { WhiteboardSyncHub } from './WhiteboardSyncHub';
import type { WhiteboardStroke, WhiteboardSyncMessage } from './whiteboardMessage';

/** One author with more than this might fill the memory of all others. */
const MOST_STROKES = 5_000;
const MOST_POINTS_IN_ALL = 250_000;

type Deps = {
  hub: Pick<WhiteboardSyncHub, 'subscribe' | 'broadcastLocal'>;
  chatId: GroupId;
  /** As the user is called at that moment. */
  getMe(): { did: Did; name: string };
  now(): number;
};

export type WhiteboardSync = ReturnType<typeof createWhiteboardSync>;

export function createWhiteboardSync({ hub, chatId, getMe, now }: Deps) {
  let elements: readonly WhiteboardStroke[] = [];
  const listeners = new Set<() => void>();

  function withStroke(stroke: WhiteboardStroke): readonly WhiteboardStroke[] {
    const known = elements.find(({ id }) => id === stroke.id);
    if (known && known.authorDid !== stroke.authorDid) return elements;
    const others = known ? elements.filter((element) => element !== known) : elements;
    const own = others.filter(({ authorDid }) => authorDid === stroke.authorDid);
    const points = own.reduce((sum, element) => sum + element.points.length, stroke.points.length);
    return own.length < MOST_STROKES && points <= MOST_POINTS_IN_ALL ? [...others, stroke] : elements;
  }

  function take(message: WhiteboardSyncMessage) {
    if (message.action === 'stroke_add') elements = withStroke(message.stroke);
    else if (message.action === 'stroke_clear') elements = [];
    else elements = elements.filter(({ id }) => id !== message.strokeId);
    for (const listener of listeners) listener();
  }

  return {
    /** Starts to hear what is drawn. Returns the undo. */
    open: (): (() => void) => hub.subscribe(chatId, take),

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
        const author = { authorDid: me.did, authorName: me.name, createdAt: now() };
        const stroke = { id, ...author, tool, color, size, points: part };
        if (withStroke(stroke) === elements) return false;
        hub.broadcastLocal({ chatId, action: 'stroke_add', stroke });
      }
      return true;
    },

    /** Clears the board for everybody. */
    clearCanvas: (): void => hub.broadcastLocal({ chatId, action: 'stroke_clear', authorDid: getMe().did }),
  };
}
