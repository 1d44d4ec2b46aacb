/** The pings and pongs of one WebSocket. A pong proves that all which was sent before its ping has arrived. */
import type { WebSocket } from 'ws';

/** They come at once. Clients send one in many seconds. */
const MOST_CONTROLS = 100;

type Options = {
  /** A flood of either ends the connection. */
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

  function counts(): boolean {
    if (!isOpen()) return false;
    if (!controls)
      setImmediate(() => {
        controls = 0;
      });
    if (++controls <= MOST_CONTROLS) return true;
    cut();
    return false;
  }

  return {
    /** `then` runs when it has been answered. */
    send(then: () => void) {
      if (!isOpen()) return;
      sent.push({ id: ++lastSent, then });
      beforePing();
      socket.ping(String(lastSent));
    },
    /** One answer for all pings of a moment, to the last of them. */
    answer(asked: Buffer) {
      if (!counts()) return;
      if (!lastAsked)
        setImmediate(() => {
          if (isOpen()) socket.pong(lastAsked);
          lastAsked = undefined;
        });
      lastAsked = asked;
    },
    hearPong(payload: Buffer) {
      if (!counts()) return;
      onPong();
      const id = Number(payload.toString());
      while (sent[0] && sent[0].id <= id) sent.shift()!.then();
    },
  };
}
