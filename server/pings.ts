/** The pings and pongs of one WebSocket. When a client answers a ping, it has received everything that was sent before it. */
import type { WebSocket } from 'ws';

/** How many pings and pongs a client may send in one round of the event loop. Apps send far fewer. */
const DISCONNECT_CLIENT_ABOVE_PINGS_PER_EVENT_LOOP_ROUND = 100;

type Options = {
  /** Breaks the connection. Called when the client sends too many pings or pongs. */
  cut(): void;
  onPong(): void;
  beforePing(): void;
};

export function createPings(socket: WebSocket, { cut, onPong, beforePing }: Options) {
  const sent: { id: number; then: () => void }[] = [];
  let lastSent = 0;
  let lastAsked: Buffer | undefined;
  let controls = 0;
  const isOpen = () => socket.readyState === socket.OPEN;

  function countAndCheck(): boolean {
    if (!isOpen()) return false;
    if (!controls)
      setImmediate(() => {
        controls = 0;
      });
    if (++controls <= DISCONNECT_CLIENT_ABOVE_PINGS_PER_EVENT_LOOP_ROUND) return true;
    cut();
    return false;
  }

  return {
    /** Sends a ping. `then` runs when the client has answered it. */
    send(then: () => void) {
      if (!isOpen()) return;
      sent.push({ id: ++lastSent, then });
      beforePing();
      socket.ping(String(lastSent));
    },
    /** Answers a ping of the client. If several arrive together, only the last one is answered. */
    answer(asked: Buffer) {
      if (!countAndCheck()) return;
      if (!lastAsked)
        setImmediate(() => {
          if (isOpen()) socket.pong(lastAsked);
          lastAsked = undefined;
        });
      lastAsked = asked;
    },
    hearPong(payload: Buffer) {
      if (!countAndCheck()) return;
      onPong();
      const id = Number(payload.toString());
      while (sent[0] && sent[0].id <= id) sent.shift()!.then();
    },
  };
}
