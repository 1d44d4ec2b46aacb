import { type FormEvent, useEffect, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useT } from '../../foundation/LocaleProvider';
import { Banner, BottomSheet, Button, PasswordField } from '../../ui';
import styles from './AssistantKeySheet.module.css';
import { type ConnectionTest, createAssistantLlmClient } from './assistantLlmClient';
import { cloudServices, serviceOfKey } from './cloudServices';

const nameOf = (key: string) => cloudServices[serviceOfKey(key)].name;

/** Stores and tests the key of a cloud service, and tells the user which service will read their questions. */
export function AssistantKeySheet({ onClose }: { onClose(): void }) {
  const t = useT();
  const [client] = useState(() => createAssistantLlmClient());
  /** The name of the cloud service whose key the user has stored. Empty if there is no key, and undefined until the app knows that. */
  const [owner, setOwner] = useState<string>();
  const [typed, setTyped] = useState('');
  const [busy, setBusy] = useState<'test' | 'store' | null>(null);
  const [result, setResult] = useState<ConnectionTest | null>(null);
  const key = typed.trim();

  useEffect(() => {
    void client.getApiKey().then((stored) => setOwner(stored && nameOf(stored)));
  }, [client]);

  function type(text: string) {
    setTyped(text);
    // When the user changes the typed API key, hide the test result of the former one.
    setResult(null);
  }

  async function test() {
    Haptics.light();
    setBusy('test');
    setResult(null);
    setResult(await client.testConnection(key || undefined));
    setBusy(null);
  }

  /** Stores the key of a cloud service. An empty key deletes the stored one. */
  async function store(next: string) {
    Haptics.medium();
    setBusy('store');
    await client.setApiKey(next);
    const stored = await client.getApiKey();
    setOwner(stored && nameOf(stored));
    setBusy(null);
    if (stored === next) return type('');
    setResult({ success: false, message: t(next ? 'assistantKey.notStored' : 'assistantKey.notRemoved') });
  }

  function submit(event: FormEvent) {
    event.preventDefault();
    if (key && !busy) void store(key);
  }

  return (
    <BottomSheet title={t('assistantKey.title')} second={t('assistantKey.subtitle')} onClose={onClose}>
      <form className={styles.form} onSubmit={submit}>
        {owner !== undefined && (
          <Banner tone={owner ? 'warning' : 'info'}>
            {owner ? t('assistantKey.stored', { service: owner }) : t('assistantKey.none')}
          </Banner>
        )}
        <PasswordField
          label={t('assistantKey.key')}
          autoComplete="off"
          // While the API key is being tested or stored, its field is read-only. It is not disabled, because a disabled field would lose
          // the keyboard focus.
          readOnly={busy !== null}
          hint={key ? t('assistantKey.willRead', { service: nameOf(key) }) : t('assistantKey.kept')}
          value={typed}
          onChange={type}
        />
        <p role="status" className={styles.result} data-ok={result?.success}>
          {result?.message}
        </p>
        <div className={styles.buttons}>
          {owner && !key && (
            <Button variant="danger" disabled={busy !== null} onClick={() => void store('')}>
              {t('assistantKey.remove')}
            </Button>
          )}
          <Button
            disabled={busy === 'store' || !(key || owner)}
            busy={busy === 'test' && t('assistantKey.testing')}
            onClick={() => void test()}
          >
            {t('assistantKey.test')}
          </Button>
          <Button
            submit
            variant="primary"
            disabled={busy === 'test' || !key}
            busy={busy === 'store' && t('assistantKey.storing')}
          >
            {t('assistantKey.store')}
          </Button>
        </div>
      </form>
    </BottomSheet>
  );
}
