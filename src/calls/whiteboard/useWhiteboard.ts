/*
 * Gives a screen the drawing engine for a group's whiteboard and the name of another member who
 * has just drawn. The engine is open while the component is mounted, and a subscription to the
 * same hub picks out the strokes of others, whose author is then named for a short time.
 */
import { useEffect, useState } from 'react';
import { type AppState, useServices, useStore } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { sameDid } from '../../foundation/did';
import { contactOrDidName, displayNickname, strangerName } from '../../foundation/displayNames';
import type { GroupId } from '../../foundation/records';
import { findContact } from '../../messaging/contactList';
import { selectNamed } from '../../messaging/selectNamed';
import { useBriefly } from '../../ui';
import { createWhiteboardSync } from './WhiteboardSync';
import type { WhiteboardStroke } from './whiteboardMessage';

const DRAWING_SHOWN_MS = 2_500;

/** As people here call them. What they call themselves counts where nobody does. */
function authorName(state: AppState, { authorDid: did, authorName: given }: WhiteboardStroke): string {
  const known = findContact(selectNamed(state), did);
  // The name sent with a stroke is used just for an author who is not among the contacts, and not
  // if it is empty.
  return known || !given ? contactOrDidName(known, did) : strangerName(displayNickname(given));
}

/** The board of a group, and who else has just drawn on it. */
export function useWhiteboard(chatId: GroupId) {
  const store = useStore();
  const { whiteboardHub: hub } = useServices();
  const [drawing, showDrawing] = useBriefly<{ name: string }>(DRAWING_SHOWN_MS);
  const [engine] = useState(() =>
    createWhiteboardSync({
      ...{ hub, chatId, now: sharedNow },
      getMe: () => ({ did: store.get().myIdentity?.did ?? '', name: store.get().myIdentity?.nickname || 'User' }),
    }),
  );

  // React calls what `open` returns when the component goes away, which ends this use of the
  // board.
  useEffect(() => engine.open(), [engine]);
  useEffect(
    () =>
      hub.subscribe(chatId, (message) => {
        // Undoing and clearing show no name, and neither do the user's own strokes.
        if (message.action !== 'stroke_add' || sameDid(message.stroke.authorDid, store.get().myIdentity?.did)) return;
        showDrawing({ name: authorName(store.get(), message.stroke) });
      }),
    [hub, chatId, store, showDrawing],
  );
  return { engine, whoDraws: drawing?.name };
}
