/*
 * Lets the user test a gateway address, switch the app to it, or go back to the gateway used
 * without a custom one. Testing and saving both go through `testAddress`, so an address is stored
 * only after the gateway has answered. Saving and restoring then ask about waiting changes, write
 * or clear the stored origin, and end in `reload`. The test result and the status message share
 * one state, `answer`, while `busy` keeps the buttons from starting overlapping work.
 */
import { Server } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useServices } from '../foundation/app';
import { errorMessageFor } from '../foundation/errorMessageFor';
import { useLocale, useT } from '../foundation/LocaleProvider';
import {
  clearCustomGatewayOrigin,
  getCustomGatewayOrigin,
  resolveHttpBase,
  setCustomGatewayOrigin,
} from '../foundation/origin';
import { type GatewayHealth, probeGatewayHealth } from '../foundation/probeGatewayHealth';
import { Button, SettingsSection, TextField } from '../ui';
import styles from './PrivateGatewaySection.module.css';

/** The page waits this long before it reloads, so that the user can read that the gateway was changed. */
const RELOAD_DELAY_AFTER_GATEWAY_CHANGE_MS = 650;

export function PrivateGatewaySection() {
  const t = useT();
  return (
    <SettingsSection
      id="private-gateway"
      icon={<Server size={20} />}
      title={t('privateGateway.title')}
      value={t(getCustomGatewayOrigin() ? 'privateGateway.private' : 'privateGateway.official')}
    >
      <ChooseGateway />
    </SettingsSection>
  );
}

function ChooseGateway() {
  const { t, locale } = useLocale();
  const { overlays, unheard } = useServices();
  // Passed as a function, so React calls it on the first render only. The field therefore starts
  // with the address in use, and later renders keep what the user typed.
  const [typed, setTyped] = useState(resolveHttpBase);
  // `probe` and `save` last while a gateway is being tested, and each makes its own button show
  // progress and disables the others. `leaving` is not reset: it holds until the page reloads.
  const [busy, setBusy] = useState<'probe' | 'save' | 'leaving' | null>(null);
  const [answer, setAnswer] = useState<{ locale: string; health?: GatewayHealth; message?: string }>();
  // The result of the last test of a gateway is hidden when the app's language changes, because it was written in the former language.
  const { health, message } = answer?.locale === locale ? answer : {};

  // Merges into the former answer instead of replacing it, so a test result stays visible next to
  // the message. The updater form matters in `save`, which calls this after `testAddress` has set
  // a new answer that the running closure doesn't see.
  const showMessage = (message: string) => setAnswer((former) => ({ ...former, locale, message }));

  function type(address: string) {
    setTyped(address);
    // When the user types another gateway's address, hide the test result of the former one.
    setAnswer(undefined);
  }

  /**
   * If messages or other changes are still waiting to be sent, asks the user whether to change the gateway. They would go to the new
   * gateway, where their recipients may not be.
   */
  async function confirmSwitch(): Promise<boolean> {
    // A falsy `list` means that nothing is waiting. Then the answer is yes without a dialog;
    // otherwise the user's choice decides.
    const list = await unheard.list();
    const question = {
      title: t('privateGateway.waitingTitle'),
      text: t('privateGateway.waitingText', { list }),
      confirmLabel: t('privateGateway.switch'),
      danger: true,
    };
    return !list || overlays.confirm(question);
  }

  function reload(message: string) {
    showMessage(message);
    setBusy('leaving');
    // Reload the page, so that the whole app uses the new gateway.
    setTimeout(() => location.reload(), RELOAD_DELAY_AFTER_GATEWAY_CHANGE_MS);
  }

  // Tests the address in the field, shows the outcome and also returns it. Callers must use the
  // returned value, because `answer` in their closure is still the one from before the test.
  async function testAddress(why: 'probe' | 'save'): Promise<GatewayHealth> {
    setBusy(why);
    // Empties the status line, so that an earlier failure doesn't stand beside the new test.
    showMessage('');
    const health = await probeGatewayHealth(typed);
    setAnswer({ locale, health });
    setBusy(null);
    return health;
  }

  function probe() {
    Haptics.light();
    void testAddress('probe');
  }

  async function save() {
    Haptics.medium();
    const { ok, origin, error } = await testAddress('save');
    // An answer without an origin counts as a failure even if `ok` is set, because the origin is
    // what gets stored. If the gateway gave no error, the user is asked to check the address.
    if (!ok || !origin)
      return showMessage(t('privateGateway.connectFailed', { why: error ?? t('privateGateway.checkAddress') }));
    if (!(await confirmSwitch())) return;
    try {
      // Stores the origin from the test result, not the typed text. If storing throws, the message
      // is shown and the page doesn't reload.
      setCustomGatewayOrigin(origin);
    } catch (failure) {
      return showMessage(errorMessageFor(failure, 'profile.saveFail'));
    }
    reload(t('privateGateway.saved'));
  }

  async function restore() {
    Haptics.light();
    if (!(await confirmSwitch())) return;
    clearCustomGatewayOrigin();
    // This must come after clearing, so that the field gets the address now in effect, and before
    // `reload`, because `type` wipes the answer that holds the message.
    type(resolveHttpBase());
    reload(t('privateGateway.restored'));
  }

  return (
    <>
      <p>
        {t('privateGateway.current')} <code>{resolveHttpBase()}</code>
      </p>
      <p>{t('privateGateway.intro')}</p>
      <TextField
        label={t('privateGateway.address')}
        type="url"
        inputMode="url"
        autoComplete="off"
        spellCheck={false}
        placeholder="https://gateway.example.com"
        value={typed}
        onChange={type}
      />
      <div className={styles.buttons}>
        <Button
          busy={busy === 'probe' && t('privateGateway.probing')}
          disabled={busy === 'save' || busy === 'leaving'}
          onClick={probe}
        >
          {t('privateGateway.probe')}
        </Button>
        <Button
          variant="primary"
          busy={busy === 'save' && t('privateGateway.probing')}
          disabled={busy === 'probe' || busy === 'leaving'}
          onClick={() => void save()}
        >
          {t('privateGateway.save')}
        </Button>
        {getCustomGatewayOrigin() && (
          <Button disabled={busy !== null} onClick={() => void restore()}>
            {t('privateGateway.restore')}
          </Button>
        )}
      </div>
      {health && <Health {...health} />}
      <p role="status">{message}</p>
    </>
  );
}

/**
 * A failed test shows just the reason, as an alert. A successful one shows the latency, the
 * gateway's id, and a line that joins federation and relay state. The number of peers appears only
 * if federation is active.
 */
function Health({ ok, error, latencyMs, gatewayDid, federationActive, federationPeers, iceConfigured }: GatewayHealth) {
  const t = useT();
  if (!ok)
    return (
      <div role="alert" className={styles.health}>
        {t('privateGateway.probeFailed', { why: error ?? '' })}
      </div>
    );
  const state = federationActive ? t('privateGateway.federated', { n: federationPeers }) : t('privateGateway.single');
  const turn = t(iceConfigured ? 'privateGateway.turn' : 'privateGateway.stunOnly');
  return (
    <div role="status" className={styles.health} data-ok="">
      <span>{t('privateGateway.healthy', { ms: latencyMs })}</span>
      <span>{t('privateGateway.id', { id: gatewayDid ?? 'unknown' })}</span>
      <span>{t('privateGateway.federation', { state, turn })}</span>
    </div>
  );
}
