import { useEffect, useSyncExternalStore } from 'react';
import { useServices, useStore } from '../../../foundation/app';
import { sharedNow } from '../../../foundation/clock';
import { sameDid } from '../../../foundation/did';
import type { GroupId } from '../../../foundation/records';
import { nameFromSignal } from '../../../messaging/selectNamed';
import { useBriefly } from '../../../ui';

const DRAWING_SHOWN_MS = 2_500;
/** Older strokes come from somebody who has just connected. */
const STILL_NEWS_MS = 10_000;

/** The board of a group, and who else has just drawn on it. */
export function useWhiteboard(chatId: GroupId) {
  const store = useStore();
  const { whiteboardHub: hub } = useServices();
  const [drawing, showDrawing] = useBriefly<{ name: string }>(DRAWING_SHOWN_MS);
  const engine = hub.boardOf(chatId);

  useEffect(() => engine.open(), [engine]);
  useEffect(
    () =>
      hub.subscribe(chatId, (message) => {
        if (message.action !== 'stroke_add') return;
        const { authorDid, authorName, createdAt } = message.stroke;
        if (!sameDid(authorDid, store.get().myIdentity?.did) && sharedNow() - createdAt < STILL_NEWS_MS)
          showDrawing({ name: nameFromSignal(store.get(), authorDid, authorName) });
      }),
    [hub, chatId, store, showDrawing],
  );
  const hasDrawing = useSyncExternalStore(engine.onChange, () => engine.getElements().length > 0);
  return { engine, whoDraws: drawing?.name, hasDrawing };
}
