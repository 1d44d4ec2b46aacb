/** Dialogs by which any service can ask the user a question, and the stack of all open layers. */
import type { ReactNode } from 'react';
import { createStore } from '../foundation/app';
import { createLayerStack } from './layers';

export type ConfirmOptions = {
  title: string;
  text?: string;
  /** The text of the button that answers yes. By default it is "OK"; a verb is better, such as "Delete". */
  confirmLabel?: string;
  cancelLabel?: string;
  /** Whether the action cannot be undone. */
  danger?: boolean;
  /** Buttons for what the user may want to do before this action. Each of them also answers the question with no. */
  first?: readonly { label: string; onPress(): void }[];
};

export type PromptOptions = ConfirmOptions & {
  /** The name of the text field. By default, this is the title. */
  label?: string;
  placeholder?: string;
  initial?: string;
  /** Hides the typed text, for passwords and PINs. */
  masked?: boolean;
  /** Returns a hint about the typed text, which is shown below the field. */
  hint?(text: string): ReactNode;
};

export type Question = {
  id: number;
  options: PromptOptions;
  hasField: boolean;
  /** Answers the question with the typed text (empty for a plain yes), or with null for no. Only the first call counts. */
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
    // Do not ask a question that is already open. The second half of a double click would ask it again, before the user has read it.
    const isAsked = store
      .get()
      .questions.some(({ options: { title, text } }) => title === options.title && text === options.text);
    if (isAsked) return Promise.resolve(null);
    return new Promise((answer) =>
      store.set('questions', (old) => [...old, { id: ++lastId, options, hasField, answer }]),
    );
  }

  return {
    /** Asks a yes-or-no question. True if the user agreed, and false in all other cases. */
    confirm: async (options: ConfirmOptions) => (await ask(options, false)) !== null,
    /** Asks for a text. Null if the user cancelled. */
    prompt: (options: PromptOptions) => ask(options, true),
    /** Closes the topmost layer, for the phone's Back button. False if nothing was open. */
    closeTop: layers.closeTop,
    layers,
    questions: {
      get: () => store.get().questions,
      subscribe: store.subscribe,
      remove: (id: number) => store.set('questions', (old) => old.filter((question) => question.id !== id)),
    },
  };
}
