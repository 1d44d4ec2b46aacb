/**
 * What changes the text that is being written in one conversation. While a sent message is being edited, the draft from before
 * waits untouched and comes back afterwards.
 */
import { Haptics } from '../../device/haptics';
import type { Services, Store } from '../../foundation/app';
import { sameDid } from '../../foundation/did';
import type { Did } from '../../foundation/records';
import type { PeerSignals } from '../../messaging/receiving/peerSignals';
import { callName } from '../../messaging/sending/mentions';
import { type Composer, emptyComposer } from '../../messaging/state';
import { draftFor } from '../../messaging/stored/historyStore';

type Deps = {
  store: Store;
  services: {
    drafts: Pick<Services['drafts'], 'scheduleDraftSave' | 'flushDraftForDid'>;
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
  const draft = () => draftFor(store.get().drafts, did);

  function write(text: string) {
    const composer = current();
    store.set('composer', { ...composer, text });
    if (!composer.editing) services.drafts.scheduleDraftSave(did, text);
  }

  function cancelEdit() {
    if (current().editing) store.set('composer', { ...emptyComposer, did, text: draft() });
  }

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
      cancelEdit();
      const before = current().text.trimEnd();
      write(before ? `${before}\n${text}` : text);
    },

    cancelReply: () => store.set('composer', { ...current(), replyTo: null }),
    cancelEdit,

    /** The field has lost the focus, perhaps because its conversation is being left. */
    pause(): void {
      services.peerSignals.stopTypingSignal();
      const { composer } = store.get();
      if (sameDid(composer.did, did) && !composer.editing) services.drafts.flushDraftForDid(did, composer.text);
    },
  };
}

export type ComposerActions = ReturnType<typeof createComposerActions>;
