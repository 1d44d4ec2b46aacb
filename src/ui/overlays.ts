/** Questions that any service may ask the user and wait for, and the stack of everything that is open. */
import type { ReactNode } from 'react';
import { createStore } from '../foundation/app';
import { createLayerStack } from './layers';

export type ConfirmOptions = {
  title: string;
  text?: string;
  /** "OK" without one. Better a verb: "Delete". */
  confirmLabel?: string;
  cancelLabel?: string;
  /** What is asked cannot be undone. */
  danger?: boolean;
  /** What may be wanted first. Each is also a no. */
  first?: readonly { label: string; onPress(): void }[];
};

export type PromptOptions = ConfirmOptions & {
  /** The field's name. Without one the title names it. */
  label?: string;
  placeholder?: string;
  initial?: string;
  /** Passwords and PINs are typed unseen. */
  masked?: boolean;
  /** What to say below the field about what was typed. */
  hint?(text: string): ReactNode;
};

export type Question = {
  id: number;
  options: PromptOptions;
  hasField: boolean;
  /** The first answer counts: a text (empty for a plain yes), or null for no. */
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
    // By the second half of a double click, before anybody has seen what the first one asked.
    const isAsked = store
      .get()
      .questions.some(({ options: { title, text } }) => title === options.title && text === options.text);
    if (isAsked) return Promise.resolve(null);
    return new Promise((answer) =>
      store.set('questions', (old) => [...old, { id: ++lastId, options, hasField, answer }]),
    );
  }

  return {
    /** True when the user agreed; false for everything else. */
    confirm: async (options: ConfirmOptions) => (await ask(options, false)) !== null,
    /** What was typed, or null when the user gave up. */
    prompt: (options: PromptOptions) => ask(options, true),
    /** The phone's Back calls this: it closes the topmost thing that is open, and says whether there was one. */
    closeTop: layers.closeTop,
    layers,
    questions: {
      get: () => store.get().questions,
      subscribe: store.subscribe,
      remove: (id: number) => store.set('questions', (old) => old.filter((question) => question.id !== id)),
    },
  };
}
