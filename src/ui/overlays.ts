/** Lets every service ask the user a question in a dialog, and keeps the stack of all open layers. */
import type { ReactNode } from 'react';
import { createStore } from '../foundation/app';
import { createLayerStack } from './layers';

export type ConfirmOptions = {
  title: string;
  text?: string;
  /** The text of the button that answers yes. By default it is "OK", but a verb such as "Delete" is better. */
  confirmLabel?: string;
  cancelLabel?: string;
  /** Whether the action that the user is asked about cannot be undone. */
  danger?: boolean;
  /**
   * Buttons for things that the user may want to do first, such as making a backup before they sign out. A press on one of them also closes
   * the dialog, as if the user had cancelled.
   */
  first?: readonly { label: string; onPress(): void }[];
};

export type PromptOptions = ConfirmOptions & {
  /** The name of the text field in the dialog. By default, this is the dialog's title. */
  label?: string;
  placeholder?: string;
  initial?: string;
  /** Hides the typed text. Use this for passwords and PINs. */
  masked?: boolean;
  /** Returns a hint about the text that the user has typed so far. The hint is shown below the field. */
  hint?(text: string): ReactNode;
};

export type Question = {
  id: number;
  options: PromptOptions;
  hasField: boolean;
  /**
   * Answers the question. `text` is what the user typed, an empty text if they only answered yes, or null if they answered no. Only the
   * first call counts.
   */
  answer(text: string | null): void;
};

export type Overlays = ReturnType<typeof createOverlays>;

declare module '../foundation/app' {
  interface Services {
    overlays: Overlays;
  }
}

export function createOverlays() {
  const layers = createLayerStack();
  const store = createStore<{ questions: readonly Question[] }>({ questions: [] });
  let lastId = 0;
  function ask(options: PromptOptions, hasField: boolean): Promise<string | null> {
    // If this question is already open, do not ask it a second time. Otherwise the second half of a double click would ask it again, before
    // the user has read it.
    const isAsked = store
      .get()
      .questions.some(({ options: { title, text } }) => title === options.title && text === options.text);
    if (isAsked) return Promise.resolve(null);
    return new Promise((answer) =>
      store.set('questions', (old) => [...old, { id: ++lastId, options, hasField, answer }]),
    );
  }

  return {
    /** Asks the user a yes-or-no question. Returns true only if they answered yes. */
    confirm: async (options: ConfirmOptions) => (await ask(options, false)) !== null,
    /** Asks the user to type a text. Returns null if they cancelled. */
    prompt: (options: PromptOptions) => ask(options, true),
    /** Called for the phone's Back button: closes the topmost layer. Returns false if nothing was open. */
    closeTop: layers.closeTop,
    layers,
    questions: {
      get: () => store.get().questions,
      subscribe: store.subscribe,
      remove: (id: number) => store.set('questions', (old) => old.filter((question) => question.id !== id)),
    },
  };
}
