/** Changes the text in the composer. While the user edits a sent message, their draft is kept, and returns afterwards. */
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
 * Whether to offer the group's members after an "@". True at the beginning of the text, and after a space or a Chinese character, but not
 * in an email address.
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

    /** Puts the text of an unsent message into the composer, below what the user has written there. */
    reEdit(text: string): void {
      Haptics.light();
      endEdit(store, 'keep');
      write(joinTexts(current().text, text));
    },

    cancelReply: () => setComposer(store, { ...current(), replyTo: null }),
    cancelEdit: () => endEdit(store, 'done'),
    /** Called when the text field loses the focus, because the user is then not typing any more. */
    pause: services.peerSignals.stopTypingSignal,
  };
}

export type ComposerActions = ReturnType<typeof createComposerActions>;
