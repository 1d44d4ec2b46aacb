/**
 * The name of a channel between tabs, which ends with a version number. Increase that number when the messages get a new format, because a
 * tab that still runs the former build would misread them.
 */
type Name = `halvex-${string}-v${number}`;

/**
 * A channel for messages between the tabs of this browser and their workers. A `TabChannel` does not receive its own messages, but another
 * one with the same name in the same tab does.
 */
export type TabChannel<T> = {
  /** Sends a message to the other tabs. Does nothing before this tab has joined the channel, or after it has left. */
  post(message: T): void;
  /**
   * Joins the channel, and calls `hear` with each message from another tab. If that tab still runs the former build of the app, the message
   * may lack newer fields. Returns a function that leaves the channel.
   */
  join(hear: (message: T) => void): () => void;
};

/** Creates a channel between tabs. `name` can be a function, for a name that is only known when the tab joins the channel. */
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

/** Sends a single message without keeping the channel open. All tabs that have joined the channel receive it, also this one. */
export function tellTabs(name: Name, message: unknown): void {
  const channel = new BroadcastChannel(name);
  channel.postMessage(message);
  channel.close();
}
