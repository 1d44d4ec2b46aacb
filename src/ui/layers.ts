/**
 * The stack of everything that is open above the screens. It decides what covers what. Escape and the phone's Back close the topmost layer,
 * one at a time.
 */
export const LAYER_Z_INDEX = { sheet: 110, dialog: 130, fullScreen: 300 } as const;
export type LayerLevel = keyof typeof LAYER_Z_INDEX;

export type OpenLayer = {
  readonly zIndex: number;
  /** A number that is higher for each layer than for all layers that were opened before it. */
  readonly turn: number;
  /**
   * Whether a layer above this one was hidden for a while and is shown again. This layer must then not be modal, because a modal layer
   * hides all others from screen readers.
   */
  isBelowRestored(): boolean;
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
    isRestored: boolean;
  }[] = [];
  let lastTurn = 0;
  /** Layers that are shown again at the same moment. They are sorted by when they were first opened. */
  const restoring = new Set<object>();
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
    // A layer that opens while the app is locked goes below the lock screen.
    const lockAt = entries.findIndex((entry) => entry.isLock);
    let at = lockAt < 0 ? entries.length : lockAt;
    if (former) while (restoring.has(entries[at - 1]!) && entries[at - 1]!.turn > turn) at--;
    const below = entries[at - 1]?.zIndex ?? 0;
    // A new layer never lies below one that is already open. Level 0 is for entries that draw nothing and only wait for Escape.
    const lowest = former?.zIndex ?? level;
    const zIndex = level && lowest <= below ? below + 1 : Math.max(lowest, below);
    const isLayer = level > 0;
    const isWhole = level === LAYER_Z_INDEX.fullScreen;
    const entry = {
      close,
      zIndex,
      isLayer,
      isWhole,
      covers: isLayer || isLock || isScreen,
      isLock,
      turn,
      isRestored: Boolean(former),
    };
    entries.splice(at, 0, entry);
    if (former) restoring.add(entry);
    queueMicrotask(() => restoring.delete(entry));
    changed();
    return {
      ...{ zIndex, turn },
      isBelowRestored: () => entries.slice(entries.indexOf(entry) + 1).some(({ isRestored }) => isRestored),
      leave() {
        const index = entries.indexOf(entry);
        if (index < 0) return;
        entries.splice(index, 1);
        changed();
      },
    };
  }

  return {
    /** Opens a layer. If it was hidden for a while and is shown again, `former` is its earlier place. */
    open: (level: LayerLevel, close: () => void, former?: OpenLayer) => enter(close, LAYER_Z_INDEX[level], { former }),
    /**
     * Registers something that Escape closes but that is not a layer, such as a selection. `isScreen` is for things that replace the whole
     * screen, such as a search.
     */
    listen: (close: () => void, isScreen = false) => enter(close, 0, { isScreen }),
    /** Registers the lock screen. Escape and Back do nothing while it is there. */
    lock: () => enter(() => {}, 0, { isLock: true }),
    /** Closes the topmost layer. False if nothing was open. */
    closeTop(): boolean {
      const top = entries.at(-1);
      top?.close();
      return top !== undefined;
    },
    /** Whether something covers the screen: a layer, the lock screen, or something that replaces the screen. */
    isCovering: () => entries.at(-1)?.covers || entries.some(({ isLayer }) => isLayer),
    /** Whether a full-screen layer hides the screens completely. */
    hidesScreens: () => entries.some(({ isWhole }) => isWhole),
    /** The topmost layer. Compare it with a later result to find out whether another layer has opened. */
    top: (): unknown => entries.findLast(({ isLayer }) => isLayer),
    /** How many things cover the screen, without the lock screen. */
    depth: () => entries.filter((entry) => entry.covers && !entry.isLock).length,
    /** Whether Back can close anything. */
    canClose: () => entries.length > 0 && !entries.at(-1)?.isLock,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
