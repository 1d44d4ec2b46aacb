/**
 * Changes the text in the composer. While the user edits a message that was already sent, their unfinished new message is kept as a draft,
 * and returns afterwards.
 */
import { Haptics } from '../../device/haptics';
import type { Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { PeerSignals } from '../../messaging/receiving/peerSignals';
import { mentionNameOf } from '../../messaging/sending/mentions';
import { type Composer, emptyComposer } from '../../messaging/state';
import { endEdit, joinTexts, setComposer } from '../../messaging/stored/drafts';

type Deps = {
  store: Store;
  services: {
    peerSignals: Pick<PeerSignals, 'notifyTypingActivity' | 'stopTypingSignal'>;
  };
};

/**
 * Whether to show the list of the group's members after the user has typed "@". True if the "@" stands at the beginning of the text, after
 * a space or after a Chinese character. Otherwise it may belong to an email address.
 */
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
      write(withMention(current().text, mentionNameOf(name)));
    },

    /** Lets the user rewrite a message that they have unsent: puts its text into the composer, below what is already there. */
    reEdit(text: string): void {
      Haptics.light();
      endEdit(store, 'keep');
      write(joinTexts(current().text, text));
    },

    cancelReply: () => setComposer(store, { ...current(), replyTo: null }),
    cancelEdit: () => endEdit(store, 'done'),
    /** Called when the text field loses the focus. The other person's app then no longer says that the user is typing. */
    pause: services.peerSignals.stopTypingSignal,
  };
}

export type ComposerActions = ReturnType<typeof createComposerActions>;
