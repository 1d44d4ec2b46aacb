/**
 * What is open above the screens, from bottom to top. One stack decides what lies above what, and what Escape and
 * the phone's Back close: always the topmost thing, one at a time.
 */
export const LAYERS = { sheet: 110, dialog: 130, fullScreen: 300 } as const;
export type LayerLevel = keyof typeof LAYERS;

export type OpenLayer = {
  readonly zIndex: number;
  /** What was opened later has a higher one. */
  readonly turn: number;
  /** Whether one lies above it that was hidden for a while: what opens marks whatever is there as hidden from screen readers. */
  isUnderReturned(): boolean;
  leave(): void;
};

export type LayerStack = ReturnType<typeof createLayerStack>;

export function createLayerStack() {
  const entries: {
    close(): void;
    zIndex: number;
    isLayer: boolean;
    isWhole: boolean;
    covers: boolean;
    isLock: boolean;
    turn: number;
    isBack: boolean;
  }[] = [];
  let lastTurn = 0;
  /** Those that come back into sight together: each finds its place among them, whichever is first. */
  const returning = new Set<object>();
  const listeners = new Set<() => void>();
  const changed = () => {
    for (const listener of [...listeners]) listener();
  };

  type Options = { isLock?: boolean; isScreen?: boolean; former?: Pick<OpenLayer, 'zIndex' | 'turn'> };

  function enter(
    close: () => void,
    level: number,
    { isLock = false, isScreen = false, former }: Options = {},
  ): OpenLayer {
    const turn = former?.turn ?? ++lastTurn;
    // The lock covers what opens while it is there, too.
    const lockAt = entries.findIndex((entry) => entry.isLock);
    let at = lockAt < 0 ? entries.length : lockAt;
    if (former) while (returning.has(entries[at - 1]!) && entries[at - 1]!.turn > turn) at--;
    const below = entries[at - 1]?.zIndex ?? 0;
    // Never under a layer that was open before. Level 0 draws nothing and only waits for Escape.
    const lowest = former?.zIndex ?? level;
    const zIndex = level && lowest <= below ? below + 1 : Math.max(lowest, below);
    const isLayer = level > 0;
    const isWhole = level === LAYERS.fullScreen;
    const entry = {
      close,
      zIndex,
      isLayer,
      isWhole,
      covers: isLayer || isLock || isScreen,
      isLock,
      turn,
      isBack: Boolean(former),
    };
    entries.splice(at, 0, entry);
    if (former) returning.add(entry);
    queueMicrotask(() => returning.delete(entry));
    changed();
    return {
      ...{ zIndex, turn },
      isUnderReturned: () => entries.slice(entries.indexOf(entry) + 1).some(({ isBack }) => isBack),
      leave() {
        const index = entries.indexOf(entry);
        if (index < 0) return;
        entries.splice(index, 1);
        changed();
      },
    };
  }

  return {
    /** `former` is the place that it had before it was hidden for a while. */
    open: (level: LayerLevel, close: () => void, former?: OpenLayer) => enter(close, LAYERS[level], { former }),
    /**
     * Something without a layer of its own that Escape leaves, such as a selection. `isScreen` when it has taken the place of
     * the screen, as a search does.
     */
    listen: (close: () => void, isScreen = false) => enter(close, 0, { isScreen }),
    /** Escape and Back do nothing until it leaves. */
    lock: () => enter(() => {}, 0, { isLock: true }),
    /** False when nothing was open. */
    closeTop(): boolean {
      const top = entries.at(-1);
      top?.close();
      return top !== undefined;
    },
    /** Whether the topmost thing lies over the screen, by itself or as a part of a layer. */
    isCovering: () => entries.at(-1)?.covers || entries.some(({ isLayer }) => isLayer),
    /** Whether nothing is to be seen of the screens. */
    hidesScreens: () => entries.some(({ isWhole }) => isWhole),
    /** The topmost layer, to compare with itself later. */
    top: (): unknown => entries.findLast(({ isLayer }) => isLayer),
    /** How many things lie over the screen. */
    depth: () => entries.filter((entry) => entry.covers && !entry.isLock).length,
    /** Whether there is anything for Back to close. */
    canClose: () => entries.length > 0 && !entries.at(-1)?.isLock,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
