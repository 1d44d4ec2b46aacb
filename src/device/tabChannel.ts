/** Its number rises when the form of the messages changes: a tab of the build before would read them wrongly. */
type Name = `halvex-${string}-v${number}`;

/** What the tabs of this browser, and their workers, tell one another under one name. Nobody hears their own words. */
export type TabChannel<T> = {
  /** Reaches nobody before `join`, nor after its undo. */
  post(message: T): void;
  /** `hear` may get messages of the build before, which lack newer fields. Returns the undo. */
  join(hear: (message: T) => void): () => void;
};

/** A name that only the moment of joining knows is a function. */
export function createTabChannel<T>(name: Name | (() => `${Name}:${string}`)): TabChannel<T> {
  let joined: BroadcastChannel | undefined;
  return {
    post: (message) => joined?.postMessage(message),
    join(hear) {
      const channel = new BroadcastChannel(typeof name === 'string' ? name : name());
      channel.onmessage = ({ data }) => hear(data);
      joined = channel;
      return () => {
        channel.close();
        if (joined === channel) joined = undefined;
      };
    },
  };
}

/** Saves whoever has only this to say from keeping a channel. */
export function tellTabs(name: Name, message: unknown): void {
  const channel = new BroadcastChannel(name);
  channel.postMessage(message);
  channel.close();
}
