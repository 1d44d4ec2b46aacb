import { useMemo, useRef } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices, useStore } from '../../foundation/app';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { handleResetSession } from '../../messaging/receiving/handleResetSession';
import type { RowActions } from '../row/threadScene';

/** What a row asks of the composer. */
export type ComposerActions = {
  /** Puts "@name" into it. */
  onMentionPeer(name: string): void;
  /** Puts the text of a message that was unsent back into it. */
  onReEdit(text: string): void;
};

/** The same object for as long as the thread is open, whatever functions the screen around it hands in. */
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
