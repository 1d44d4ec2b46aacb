/**
 * Moves an account between two devices side by side, one transfer at a time. This runs on both devices. It continues if its dialog is
 * closed, and on the new device also while the former account there is replaced.
 */
import { Haptics } from '../../device/haptics';
import type { App, Store } from '../../foundation/app';
import { randomHex, sha256Hex } from '../../foundation/bytes';
import { departure } from '../../foundation/departure';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';
import { getIceServers } from '../../gateway/iceServers';
import { createCertificate } from '../../gateway/peerConnection';
import { selectWaitingCount } from '../../messaging/selectWaitingCount';
import { isTooShort } from '../../vault/passwordBox';
import { revealSecret } from '../transfer/movingAccount';
import { connectAsGuest } from './connectAsGuest';
import { holdBackWaitingMessages, whileLeaving } from './leaving';
import { buildPairingUri, parsePairingUri, type QuorSyncPairingInfo } from './pairing';
import {
  applyRestoration,
  assembleChunks,
  packFullMigrationBundle,
  type QuorSyncChunk,
  readChunk,
  readMetaOffer,
} from './QuorSyncBundle';
import {
  createQuorSyncSession,
  OTHER_DEVICE_NOT_CONNECTED_ERROR,
  type QuorSyncEnvelope,
  type QuorSyncPhase,
  type QuorSyncProgress,
  type QuorSyncSession,
  type QuorSyncSessionOptions,
  type StatusText,
} from './QuorSyncSession';
import { idleTransfer, type QuorSyncState } from './quorSyncState';
import { gatewaySignals, tabSignals } from './signals';

/** What this device remembers while an account moves to or from it. */
type Run = {
  session?: QuorSyncSession;
  /** On the old device: the recovery phrase or private key of the account. */
  secret?: string;
  /** On the new device: the password that will protect the account there. */
  password?: string;
  chunks: QuorSyncChunk[];
  checksum?: string;
  /**
   * True on the new device when it has received the whole account, and on the old one when the new device has confirmed that it has stored
   * the account.
   */
  isComplete?: boolean;
  /** While an account moves, the transfer ends if another account is opened on this device. This stops watching for that. */
  stopWatching(): void;
  /** Closes the transfer's own connection to the gateway. Missing if the transfer uses the connection of the open account. */
  disconnect?(): void;
};

export type QuorSyncTransfer = ReturnType<typeof createQuorSyncTransfer>;

const transfers = new WeakMap<Store, QuorSyncTransfer>();
/** Returns the object that moves accounts, and creates it if there is none yet. All dialogs share it. */
export function transferOf(app: App): QuorSyncTransfer {
  const transfer = transfers.get(app.store) ?? createQuorSyncTransfer(app);
  transfers.set(app.store, transfer);
  return transfer;
}

function createQuorSyncTransfer(app: App) {
  const { store, services } = app;
  let run: Run | null = null;
  /** The user is being asked for the password. Prevents a second question if the button is pressed twice. */
  let isAsking = false;

  const show = (changes: Partial<QuorSyncState>) => store.set('quorSync', (now) => ({ ...now, ...changes }));
  /** Skips progress that changes nothing visible, because drawing after each of many hundred chunks would slow down the transfer. */
  const isWorthDrawing = ({ phase, percent, currentChunk, totalChunks }: QuorSyncProgress) => {
    const { progress: shown } = store.get().quorSync;
    return phase !== 'streaming' || phase !== shown.phase || percent !== shown.percent || currentChunk === totalChunks;
  };
  const showProgress = (changes: Partial<QuorSyncProgress>) => {
    const progress = { ...store.get().quorSync.progress, ...changes };
    if (isWorthDrawing(progress)) show({ progress, phase: progress.phase, error: null });
  };

  function leave() {
    run?.stopWatching();
    run?.session?.close();
    run?.disconnect?.();
    run = null;
  }

  /** Stops moving the account and shows the error. Does nothing if the user has started again since. */
  function fail(failed: Run, error: StatusText) {
    if (run !== failed) return;
    failed.session?.close();
    failed.disconnect?.();
    failed.secret = undefined;
    failed.chunks = [];
    Haptics.warning();
    // Remove the QR code, too, because this device no longer answers a device that scans it.
    show({ phase: 'error', error, code: null, pairingUri: '' });
  }
  const say = (key: TextKey, params?: StatusText['params']): StatusText => ({ key, params });
  const because = (key: TextKey, error: unknown): StatusText => {
    console.warn('[QuorSync]', error);
    return say(key, { message: errorMessageFor(error, 'quorSync.tryAgain') });
  };

  /**
   * The other device has disconnected. If it may have received the whole account, ask the user, who can see on the other device whether it
   * has.
   */
  async function breakOff(broken: Run) {
    if (run !== broken) return;
    if (departure.get() !== 'left') return fail(broken, say('quorSync.brokenOff'));
    fail(broken, say('quorSync.maybeStored'));
    await askToStay();
  }

  /** Asks on the old device whether the user wants to keep using the account there, because it may have moved to the new device. */
  async function askToStay(): Promise<boolean> {
    const isStaying = await services.overlays.confirm({
      title: translate('quorSync.askStay'),
      text: translate('quorSync.askStayText'),
      confirmLabel: translate('quorSync.stay'),
      cancelLabel: translate('quorSync.stayNot'),
    });
    if (isStaying) departure.reset();
    else await holdBackWaitingMessages(services);
    return isStaying;
  }

  function begin(mode: QuorSyncState['mode'], phase: QuorSyncPhase, given: Partial<Run> = {}): Run {
    leave();
    const me = store.get().myIdentity?.did;
    const stopWatching = store.subscribe(() => store.get().myIdentity?.did !== me && resetToSelect());
    run = { chunks: [], stopWatching, ...given };
    show({ ...idleTransfer, mode, phase });
    return run;
  }

  function connect(
    current: Run,
    side: Pick<QuorSyncSessionOptions, 'pairingInfo' | 'certificate' | 'isInitiator'>,
    onEnvelope: (envelope: QuorSyncEnvelope) => void | Promise<void>,
  ) {
    let { gateway } = services.session ?? {};
    if (!gateway) ({ gateway, disconnect: current.disconnect } = connectAsGuest());
    const signals = [...tabSignals(side.pairingInfo.pairId), gatewaySignals(gateway, side.pairingInfo)];
    current.session = createQuorSyncSession({
      ...side,
      getIceServers,
      signals,
      onProgress: (progress) => {
        if (run !== current || current.isComplete || !isWorthDrawing(progress)) return;
        const error = progress.phase === 'error' ? progress.statusText : null;
        show({ progress, phase: progress.phase, error });
      },
      onOpen(code) {
        Haptics.light();
        show({ code });
      },
      onEnvelope,
      onClosed: () => void (current.isComplete || breakOff(current)),
      onExpired: () => run === current && resetToSelect(),
    });
    return current.session.setupConnection();
  }

  /** Asks for the password, because somebody else could hold the unlocked phone and take the account. Null if the user cancelled. */
  async function askSecret(): Promise<string | null> {
    const { accountVault, overlays, toast } = services;
    if (!accountVault.hasVault()) return revealSecret(services, '').catch(() => null);
    for (;;) {
      const password = await overlays.prompt({
        title: translate('quorSync.askPassword'),
        text: translate('quorSync.askPasswordText'),
        label: translate('vault.passwordLabel'),
        masked: true,
      });
      if (password === null) return null;
      const secret = await revealSecret(services, password).catch(() => null);
      if (secret) return secret;
      Haptics.warning();
      toast(translate('gate.wrongPassword'));
    }
  }

  async function startSenderMode(): Promise<void> {
    if (isAsking) return;
    isAsking = true;
    if (departure.get() === 'left' && !(await askToStay())) {
      isAsking = false;
      return;
    }
    // Ask for the password before every new QR code, because somebody else may hold the phone by now.
    const secret = await askSecret();
    isAsking = false;
    if (!secret) return;
    const current = begin('sender', 'pairing', { secret });
    const { myIdentity, myQuorId } = store.get();
    try {
      const { certificate, fingerprint } = await createCertificate();
      if (run !== current) return;
      const pairingInfo: QuorSyncPairingInfo = {
        pairId: randomHex(8),
        sessionSecret: randomHex(32),
        senderNickname: myIdentity?.nickname || myQuorId,
        createdAt: Date.now(),
        certificateHash: sha256Hex(fingerprint),
      };
      show({ pairingInfo, pairingUri: buildPairingUri(pairingInfo) });
      await connect(current, { pairingInfo, certificate, isInitiator: true }, ({ type }) => {
        if (type !== 'TRANSFER_FINISH' || !store.get().quorSync.isSending) return;
        current.isComplete = true;
        void holdBackWaitingMessages(services);
        current.secret = undefined;
        current.session?.close();
        Haptics.medium();
        showProgress({ phase: 'done', percent: 100, statusText: say('quorSync.stored') });
        show({ isStored: true });
      });
    } catch (error) {
      fail(current, because('quorSync.startFailed', error));
    }
  }

  /** Warns if messages wait to be sent. Their photos and files are only on this device, which sends nothing after the move. */
  async function mayLeaveWaiting(): Promise<boolean> {
    const { myWaitingPhoto } = store.get();
    const n = selectWaitingCount(store.get()) + (myWaitingPhoto ? 1 : 0);
    if (!n) return true;
    return services.overlays.confirm({
      title: translate('quorSync.waiting', { n }),
      text: translate('quorSync.waitingText'),
      confirmLabel: translate('quorSync.goWithout'),
      cancelLabel: translate('quorSync.waitForThem'),
    });
  }

  /** The user says whether both devices show the same six digits. If they do, the account is sent. */
  async function answerCode(isSame: boolean): Promise<void> {
    const current = run;
    const { mode, code, isSending } = store.get().quorSync;
    if (!current?.session || !current.secret || mode !== 'sender' || !code || isSending) return;
    if (!isSame) return fail(current, say('quorSync.refused'));
    if (!(await mayLeaveWaiting()) || run !== current) return;
    show({ isSending: true });
    try {
      const { session, secret } = current;
      const nickname = store.get().quorSync.pairingInfo?.senderNickname ?? '';
      await whileLeaving(async () => {
        const { metaOffer, chunks } = await packFullMigrationBundle(app, nickname, secret);
        if (run === current) await session.streamChunks(metaOffer, chunks, () => departure.set('left'));
      });
      Haptics.light();
    } catch (error) {
      // The new device has confirmed that it has stored the whole account, so an error after that does not matter.
      if (current.isComplete) return;
      if (error instanceof Error && error.message === OTHER_DEVICE_NOT_CONNECTED_ERROR) return breakOff(current);
      fail(current, because('quorSync.sendingFailed', error));
    }
  }

  function startReceiverMode(): void {
    leave();
    show({ ...idleTransfer, mode: 'receiver' });
  }

  function takeChunk(current: Run, body: string) {
    const chunk = readChunk(body);
    if (!chunk) return;
    current.chunks.push(chunk);
    const { index, total } = chunk;
    const i = index + 1;
    showProgress({
      phase: 'streaming',
      currentChunk: i,
      totalChunks: total,
      percent: Math.min(99, Math.round((100 * i) / total)),
      statusText: say('quorSync.receiving', { i: String(i), total: String(total) }),
    });
  }

  async function restore(current: Run) {
    showProgress({ phase: 'restoring', percent: 99, statusText: say('quorSync.checking') });
    try {
      const bundle = await assembleChunks(current.chunks, current.checksum);
      // Load the screen that shows the progress before the account is stored, because all other screens disappear together with the present
      // account.
      await import('./MovingIn');
      if (run !== current) return;
      // From here on the transfer cannot be cancelled. It continues even if its dialog is closed, and while the new account replaces the
      // one that was open on this device.
      current.isComplete = true;
      current.stopWatching();
      const result = await applyRestoration(services, bundle, current.password ?? '');
      if (!result) return fail(current, say('quorSync.kept'));
      // The chats were not stored here. Send no confirmation, so that the old device asks its user where to continue.
      if (result.lacksHistory) return location.reload();
      const { restoredContacts: contacts, restoredMessages: messages, restoredGroups: groups, quorId } = result;
      // The account is stored on this device now, so ignore the error if the old device cannot be told.
      await current.session?.sendFinish(current.checksum ?? '').catch(() => undefined);
      Haptics.light();
      showProgress({ phase: 'done', percent: 100 });
      show({ restorationResult: { contacts, messages, groups, quorId } });
    } catch (error) {
      // A part of the account is already stored. The next start of the app stores the rest.
      if (services.accountVault.hasRemnants()) location.reload();
      fail(current, because('quorSync.restoreFailed', error));
    }
  }

  async function handleScannedPairingUri(text: string, newVaultPassphrase: string): Promise<void> {
    const password = newVaultPassphrase.trim();
    const current = begin('receiver', 'handshaking', { password });
    const pairingInfo = parsePairingUri(text);
    // Refuse a QR code without the hash of the old device's certificate, because an attacker could then pose as the old device.
    if (!pairingInfo?.certificateHash) return fail(current, say('quorSync.invalidCode'));
    if (isTooShort(password)) return fail(current, say('quorSync.needPassword'));
    show({ pairingInfo });
    try {
      await connect(current, { pairingInfo, isInitiator: false }, async ({ type, payload }) => {
        if (run !== current) return;
        if (type === 'CHUNK_DATA') return takeChunk(current, payload);
        if (type === 'TRANSFER_FINISH') return restore(current);
        const offer = readMetaOffer(payload);
        if (!offer) return;
        const { totalBytes, totalChunks, totalContacts: c, totalMessages: m, checksum } = offer;
        Object.assign(current, { checksum, chunks: [] });
        const statusText = say('quorSync.offered', { c: String(c), m: String(m) });
        showProgress({ phase: 'streaming', totalBytes, totalChunks, statusText });
      });
    } catch (error) {
      fail(current, because('quorSync.connectFailed', error));
    }
  }

  function resetToSelect(): void {
    if (store.get().quorSync.phase === 'restoring') return;
    leave();
    store.set('quorSync', idleTransfer);
  }

  return { startSenderMode, answerCode, startReceiverMode, handleScannedPairingUri, resetToSelect };
}
