/**
 * The stack of all sheets, dialogs and other layers that are open above the screens. It decides which of them covers which. Escape and the
 * phone's Back button close the topmost one.
 */
export const MIN_Z_INDEX_BY_LAYER_TYPE = { sheet: 110, dialog: 130, fullScreen: 300 } as const;
export type LayerLevel = keyof typeof MIN_Z_INDEX_BY_LAYER_TYPE;

export type OpenLayer = {
  readonly zIndex: number;
  /** Says in which order the layers were opened: each new layer gets a higher number than all before it. */
  readonly turn: number;
  /**
   * Whether a layer above this one was hidden for a while and is now shown again. This layer must then not be modal, because a modal layer
   * would hide the other one from screen readers.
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
  /** Layers that are being shown again after they were hidden together. They get back the order in which they were opened. */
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
    // If a layer opens while the app is locked, it goes below the lock screen.
    const lockAt = entries.findIndex((entry) => entry.isLock);
    let at = lockAt < 0 ? entries.length : lockAt;
    if (former) while (restoring.has(entries[at - 1]!) && entries[at - 1]!.turn > turn) at--;
    const below = entries[at - 1]?.zIndex ?? 0;
    // A new layer lies above those that are already open. `level` is the lowest z-index that layers of this type have. It is 0 for entries
    // that draw nothing and only wait for Escape, such as a selection.
    const lowest = former?.zIndex ?? level;
    const zIndex = level && lowest <= below ? below + 1 : Math.max(lowest, below);
    const isLayer = level > 0;
    const isWhole = level === MIN_Z_INDEX_BY_LAYER_TYPE.fullScreen;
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
    /** Adds a layer to the stack. If the layer was hidden for a while and is shown again, `former` is its earlier entry. */
    open: (level: LayerLevel, close: () => void, former?: OpenLayer) =>
      enter(close, MIN_Z_INDEX_BY_LAYER_TYPE[level], { former }),
    /**
     * Adds something that Escape closes but that is not a layer, such as a selection of messages. `isScreen` says that it replaces the
     * whole screen, such as a search.
     */
    listen: (close: () => void, isScreen = false) => enter(close, 0, { isScreen }),
    /** Adds the lock screen. Until it is removed, Escape and Back do nothing. */
    lock: () => enter(() => {}, 0, { isLock: true }),
    /** Closes what was opened last, such as a sheet, a dialog or a selection. Returns false if nothing was open. */
    closeTop(): boolean {
      const top = entries.at(-1);
      top?.close();
      return top !== undefined;
    },
    /**
     * Whether something covers the current screen: a layer, the lock screen, or something that replaces the whole screen, such as a search.
     */
    isCovering: () => entries.at(-1)?.covers || entries.some(({ isLayer }) => isLayer),
    /** Whether a full-screen layer is open, so that nothing of the screens below it is visible. */
    hidesScreens: () => entries.some(({ isWhole }) => isWhole),
    /** The topmost layer. To find out whether another layer has opened since, compare this with a later result. */
    top: (): unknown => entries.findLast(({ isLayer }) => isLayer),
    /** How many layers and other things cover the current screen. The lock screen does not count. */
    depth: () => entries.filter((entry) => entry.covers && !entry.isLock).length,
    /** Whether the phone's Back button would close something. */
    canClose: () => entries.length > 0 && !entries.at(-1)?.isLock,
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
