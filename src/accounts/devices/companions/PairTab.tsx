/*
 * Lets the user pair another page and manage the devices paired so far. Without a pending pairing
 * the user picks a role and either creates an invite or pastes one. As soon as the pairing is
 * pending, the digits to compare take the place of that form. The paired devices stay below in
 * both cases. Nothing here changes a device or a pairing directly: answers, invites and removals
 * go to the functions received as props.
 */
import { Trash2 } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { useT } from '../../../foundation/LocaleProvider';
import type { TextKey } from '../../../foundation/texts/catalogs';
import { Button, CodeBlock, IconButton, SegmentedControl, Tag, TextField, useCopy } from '../../../ui';
import type { PairedDevice } from './companionDeps';
import styles from './companions.module.css';
import type { Pairing } from './usePairing';

type Props = {
  pairing: Pairing;
  devices: readonly PairedDevice[];
  removedCount: number;
  onRemove(deviceId: string): void;
};

/**
 * Swapping the panels unmounts RolePanel, so its role, typed text and error are gone once a
 * pairing is pending. When it comes back it starts at "host" with an empty field.
 */
export function PairTab({ pairing, devices, removedCount, onRemove }: Props) {
  const t = useT();
  return (
    <>
      {pairing.pending ? <CodeCard pairing={pairing} /> : <RolePanel pairing={pairing} />}
      <section className={styles.card}>
        <h3>
          {t('companion.paired', { n: devices.length })}
          {removedCount > 0 && <Tag>{t('companion.removed', { n: removedCount })}</Tag>}
        </h3>
        <ul className={styles.devices}>
          {devices.map(({ deviceId, deviceName, isDemo }) => (
            <li key={deviceId}>
              <p>
                <strong>
                  {deviceName} {isDemo && <Tag tone="warning">{t('companion.demo')}</Tag>}
                </strong>
                <small>ID: {deviceId}</small>
              </p>
              <IconButton label={t('companion.remove')} onClick={() => onRemove(deviceId)}>
                <Trash2 size={20} />
              </IconButton>
            </li>
          ))}
        </ul>
      </section>
    </>
  );
}

/**
 * The invite shows only until a peer is known, as from then on the name of the connected device
 * replaces it. After the user's own "yes", the status sas_confirmed_local keeps that button busy
 * until the other page answers, while the "different" button is still offered.
 */
function CodeCard({ pairing: { pending, status, confirm } }: { pairing: Pairing }) {
  const t = useT();
  // PairTab renders this card only with a pending pairing, but the type still allows none. The
  // check narrows it for the destructuring below.
  if (!pending) return null;
  const { peer, sasCode, uri } = pending;
  return (
    <section className={styles.card}>
      <h3>{t('companion.compare')}</h3>
      {peer && <p>{t('companion.connectedTo', { name: peer.deviceName })}</p>}
      {uri && !peer && <Invite uri={uri} />}
      <p>{t('companion.compareText')}</p>
      <output className={styles.code}>{sasCode}</output>
      <div className={styles.answers}>
        <Button
          variant="primary"
          busy={status === 'sas_confirmed_local' && t('companion.waiting')}
          onClick={() => confirm(true)}
        >
          {t('companion.same')}
        </Button>
        <Button onClick={() => confirm(false)}>{t('companion.different')}</Button>
      </div>
    </section>
  );
}

/**
 * The status paragraph is rendered even while it is empty, so that screen readers announce the
 * text when it appears in it.
 */
function Invite({ uri }: { uri: string }) {
  const t = useT();
  const [isCopied, copy] = useCopy(2_000);
  return (
    <div>
      <p>{t('companion.inviteText')}</p>
      <CodeBlock onCopy={() => void copy(uri)}>{uri}</CodeBlock>
      <p role="status">{isCopied && t('common.copied')}</p>
    </div>
  );
}

/**
 * The typed text is kept here and not in the form, so it survives a switch to "host" and back.
 */
function RolePanel({ pairing: { status, invite, join } }: { pairing: Pairing }) {
  const t = useT();
  const [role, setRole] = useState<'host' | 'join'>('host');
  const [text, setText] = useState('');
  const [problem, setProblem] = useState<TextKey | null>(null);
  // False while idle, which React renders as nothing. Otherwise it is a tag with the raw status
  // name, used by both roles.
  const state = status !== 'idle' && <Tag>{status}</Tag>;

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Blank text is ignored and leaves the problem as it was. Otherwise join returns the text key
    // of a problem, or null, which clears an earlier one.
    if (text.trim()) setProblem(join(text));
  }

  return (
    <section className={styles.card}>
      <SegmentedControl
        label={t('companion.role')}
        options={[
          { value: 'host', label: t('companion.roleHost') },
          { value: 'join', label: t('companion.roleJoin') },
        ]}
        value={role}
        onChange={(next) => setRole(next)}
      />
      {role === 'host' ? (
        <>
          <h3>
            {t('companion.hostLabel')} {state}
          </h3>
          <Button variant="primary" wide onClick={invite}>
            {t('companion.createInvite')}
          </Button>
        </>
      ) : (
        <form className={styles.join} onSubmit={submit}>
          {state}
          <TextField
            label={t('companion.joinLabel')}
            placeholder="halvex://pair?sid=..."
            autoComplete="off"
            mono
            value={text}
            error={problem && t(problem)}
            onChange={(next) => {
              setText(next);
              // The error belongs to the text that was submitted, so the first edit removes it.
              setProblem(null);
            }}
          />
          <Button submit variant="primary" wide>
            {t('companion.join')}
          </Button>
        </form>
      )}
    </section>
  );
}
