/*
 * Draws one dialog for each open question in the store and passes the user's answer back through
 * the question's `answer`. Confirming answers with a string, and closing the dialog answers with
 * null. The form closes itself through `useCloseLayer`, so the dialog's `onClose` is where a
 * question leaves the store.
 */
import { type FormEvent, useState, useSyncExternalStore } from 'react';
import { useT } from '../foundation/LocaleProvider';
import { Button } from './Button';
import { Dialog } from './Dialog';
import type { Overlays, Question } from './overlays';
import { PasswordField } from './PasswordField';
import styles from './QuestionHost.module.css';
import { TextField } from './TextField';
import { useCloseLayer } from './useLayer';

/** Shows the dialogs for the questions that services ask the user by `confirm` and `prompt`. */
export function QuestionHost({ questions }: { questions: Overlays['questions'] }) {
  // React compares the results of `get` by identity, so it has to return the same array until the
  // questions change.
  const open = useSyncExternalStore(questions.subscribe, questions.get);
  // The id as key keeps a typed text with its question when another question is removed.
  return open.map((question) => (
    <Dialog
      key={question.id}
      alert
      title={question.options.title}
      text={question.options.text}
      onClose={() => {
        question.answer(null);
        questions.remove(question.id);
      }}
    >
      <QuestionForm question={question} />
    </Dialog>
  ));
}

function QuestionForm({ question: { options, hasField, answer } }: { question: Question }) {
  const t = useT();
  const close = useCloseLayer();
  // Without a field, this text keeps its initial value, so confirming still answers with a string,
  // not null.
  const [text, setText] = useState(options.initial ?? '');
  const Typed = options.masked ? PasswordField : TextField;

  function submit(event: FormEvent) {
    event.preventDefault();
    // Answer before closing, because closing leads to `onClose`, which answers with null.
    answer(text);
    close();
  }

  return (
    <form className={styles.form} onSubmit={submit}>
      {hasField && (
        <Typed
          label={options.label ?? options.title}
          hideLabel={!options.label}
          placeholder={options.placeholder}
          autoComplete="off"
          autoFocus
          onFocus={({ target }) => target.select()}
          value={text}
          onChange={setText}
          hint={options.hint?.(text)}
        />
      )}
      {options.first?.map(({ label, onPress }) => (
        <Button
          key={label}
          wide
          onClick={() => {
            // Closing without an answer counts as null, just like Cancel.
            close();
            onPress();
          }}
        >
          {label}
        </Button>
      ))}
      <div className={styles.answers}>
        <Button onClick={close}>{options.cancelLabel ?? t('common.cancel')}</Button>
        {/* If the action cannot be undone, its button does not get the focus. Otherwise the user could press it by accident with Enter. */}
        <Button submit variant={options.danger ? 'danger' : 'primary'} autoFocus={!hasField && !options.danger}>
          {options.confirmLabel ?? t('common.confirm')}
        </Button>
      </div>
    </form>
  );
}
