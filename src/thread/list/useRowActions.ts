import { useMemo, useRef } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { handleResetSession } from '../../messaging/receiving/handleResetSession';
import type { RowActions } from '../row/threadScene';

/** Functions with which the buttons of a message row change the text in the composer. */
export type ComposerActions = {
  /** Adds "@name" to the text in the composer. */
  onMentionPeer(name: string): void;
  /** Puts the text of a message that the user has unsent back into the composer. */
  onReEdit(text: string): void;
};

/**
 * Returns the actions that message rows offer. The object stays the same while the thread is open, so that the rows do not have to render
 * again.
 */
export function useRowActions(did: Did, props: ComposerActions): RowActions {
  const store = useStore();
  const services = useServices();
  const latest = useRef(props);
  latest.current = props;

  return useMemo<RowActions>(
    () => ({
      react: (message, emoji) => void services.messageActions.sendReaction(did, message.id, emoji),
      jumpTo: (message) => void services.messageActions.jumpToMessage(message),
      resend: (message) => void services.messageSender.handleResend(message),
      resetSession: (peerDid) =>
        void handleResetSession(services, peerDid).then((problem) => store.set('sendError', problem)),
      showSafety: (peerDid) => openSheet(store, 'safety', { did: peerDid }),
      mention(name) {
        Haptics.trigger('light');
        latest.current.onMentionPeer(name);
      },
      reEdit: (text) => latest.current.onReEdit(text),
      syncGroupKey: services.features.thread.syncGroupKey,
      openReadReceipts: (message) => openSheet(store, 'readReceipts', { did, msgId: message.id }),
    }),
    [store, services, did],
  );
}
