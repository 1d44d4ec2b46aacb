import { useEffect, useSyncExternalStore } from 'react';
import { useServices, useStore } from '../../../foundation/app';
import { sharedNow } from '../../../foundation/clock';
import { sameDid } from '../../../foundation/did';
import type { GroupId } from '../../../foundation/records';
import { nameFromSignal } from '../../../messaging/selectNamed';
import { useBriefly } from '../../../ui';

const SHOW_WHO_DRAWS_ON_WHITEBOARD_FOR_MS = 2_500;
/**
 * When a stroke arrives, the app shows for a moment that its author is drawing. It does not do so for older strokes, because those come
 * from a member who sends the whole board after connecting.
 */
const NO_DRAWING_NOTICE_FOR_RECEIVED_STROKES_OLDER_THAN_MS = 10_000;

/** The whiteboard of a group, and the name of a member who is drawing on it. */
export function useWhiteboard(chatId: GroupId) {
  const store = useStore();
  const { whiteboardHub: hub } = useServices();
  const [drawing, showDrawing] = useBriefly<{ name: string }>(SHOW_WHO_DRAWS_ON_WHITEBOARD_FOR_MS);
  const engine = hub.boardOf(chatId);

  useEffect(() => engine.open(), [engine]);
  useEffect(
    () =>
      hub.subscribe(chatId, (message) => {
        if (message.action !== 'stroke_add') return;
        const { authorDid, authorName, createdAt } = message.stroke;
        if (
          !sameDid(authorDid, store.get().myIdentity?.did) &&
          sharedNow() - createdAt < NO_DRAWING_NOTICE_FOR_RECEIVED_STROKES_OLDER_THAN_MS
        )
          showDrawing({ name: nameFromSignal(store.get(), authorDid, authorName) });
      }),
    [hub, chatId, store, showDrawing],
  );
  const hasDrawing = useSyncExternalStore(engine.onChange, () => engine.getElements().length > 0);
  return { engine, whoDraws: drawing?.name, hasDrawing };
}
