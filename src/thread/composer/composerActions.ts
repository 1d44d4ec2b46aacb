/**
 * What changes the text that is being written in one conversation. While a sent message is being edited, the draft from before
 * waits untouched and comes back afterwards.
 */
import { Haptics } from '../../device/haptics';
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { PeerSignals } from '../../messaging/receiving/peerSignals';
import { callName } from '../../messaging/sending/mentions';
import { type Composer, emptyComposer } from '../../messaging/state';
import { endEdit, joinTexts, setComposer } from '../../messaging/stored/drafts';

type Deps = {
  store: Store;
  services: {
    peerSignals: Pick<PeerSignals, 'notifyTypingActivity' | 'stopTypingSignal'>;
  };
};

/** The members of a group are offered after an "@" that begins a word. Chinese has no spaces, and no part in mail addresses. */
export const asksForMention = (text: string): boolean => /(^|[^!-~])@$/.test(text);

export function withMention(text: string, label: string): string {
  const before = text.replace(/@$/, '');
  return `${before}${/(^|[ \n])$/.test(before) ? '' : ' '}@${label} `;
}

export function createComposerActions({ store, services }: Deps, did: Did) {
  const current = (): Composer => {
    const { composer } = store.get();
    return sameDid(composer.did, did) ? composer : { ...emptyComposer, did };
  };
  const write = (text: string) => store.set('composer', { ...current(), text });

  return {
    type(text: string): void {
      write(text);
      if (text.trim()) services.peerSignals.notifyTypingActivity();
    },

    mention(name: string): void {
      write(withMention(current().text, callName(name)));
    },

    /** The text of an unsent message. What was being written stays above it. */
    reEdit(text: string): void {
      Haptics.light();
      endEdit(store, 'keep');
      write(joinTexts(current().text, text));
    },

    cancelReply: () => setComposer(store, { ...current(), replyTo: null }),
    cancelEdit: () => endEdit(store, 'done'),
    /** The field has lost the focus. */
    pause: services.peerSignals.stopTypingSignal,
  };
}

export type ComposerActions = ReturnType<typeof createComposerActions>;
