import { FileArchive, File as FileIcon, Film, type LucideIcon, Music } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { chooseFile } from '../../foundation/chooseFile';
import { includesDid, isGroupDid, sameDid } from '../../foundation/did';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { type OfferedFile, sharesIn, type TransferProgress } from '../../messaging/files/transferProgress';
import { fileSizeText } from '../../messaging/wording/fileSizeText';
import { messagePreviewText } from '../../messaging/wording/messagePreviewText';
import { type FileManifest, isValidManifest } from '../../protocol/fileOffer';
import { ProgressBar, Spinner } from '../../ui';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';
import styles from './FileOfferCard.module.css';

const FILE_TYPE_ICONS: readonly [types: RegExp, endings: RegExp, icon: LucideIcon][] = [
  [/^video\//, /\.(mp4|mkv|mov|webm)$/i, Film],
  [/^audio\//, /\.(mp3|wav|flac|aac)$/i, Music],
  [/^$/, /\.(zip|tar|gz|7z|rar)$/i, FileArchive],
];
const iconFor = ({ mimeType, fileName }: FileManifest): LucideIcon =>
  FILE_TYPE_ICONS.find(([types, endings]) => (mimeType && types.test(mimeType)) || endings.test(fileName))?.[2] ??
  FileIcon;

/** While the download of an offered file has one of these states, the card does not say "waiting to be received". */
const DOWNLOAD_STATUSES_NOT_SHOWN_AS_WAITING = new Set<TransferProgress['status'] | undefined>([
  'transferring',
  'assembling',
  'completed',
]);

/** The card for a large file. The file stays on its sender's device until somebody downloads it from there. */
export function FileOfferCard({ body: { manifest }, message }: BodyProps<'p2p_file_offer_v1'>) {
  const t = useT();
  const progress = useApp((state) => (message.isSelf ? undefined : state.fileTransfers[manifest.fileId]));
  const did = useApp((state) => state.activeContactDid);
  const offered = useApp((state) => (message.isSelf ? state.offeredFiles[manifest.fileId] : undefined));
  const isOnOffer = includesDid(offered?.dids, did);
  const peerDid = message.senderDid || manifest.senderDid;
  // If the description of the offered file is invalid, or names somebody else than the message's sender as the file's sender, show only a
  // line of text without buttons.
  if (!isValidManifest(manifest) || !sameDid(peerDid, manifest.senderDid))
    return <span>{messagePreviewText(message, { contacts: [] }) || t('media.file')}</span>;
  const Icon = iconFor(manifest);
  return (
    <CardFrame icon={<Icon size={22} />} title={<span title={manifest.fileName}>{manifest.fileName}</span>}>
      <CardLine>
        {fileSizeText(manifest.fileSize)} · {t('p2pFile.lossless')}
      </CardLine>
      <span className={styles.state}>
        <span className={styles.direct}>{t('p2pFile.direct')}</span>
        {message.isSelf
          ? isOnOffer && t('p2pFile.sent')
          : !DOWNLOAD_STATUSES_NOT_SHOWN_AS_WAITING.has(progress?.status) && t('p2pFile.waiting')}
      </span>
      {!message.isSelf && <Transfer manifest={manifest} peerDid={peerDid} progress={progress} />}
      {message.isSelf && (isOnOffer ? <OfferProgress offered={offered!} did={did} /> : <OfferEnded did={did} />)}
    </CardFrame>
  );
}

/**
 * Tells the user that nobody can download the file that they offered, because the app was closed and has lost access to it. A button lets
 * the user choose the file again.
 */
function OfferEnded({ did }: { did: Did }) {
  const t = useT();
  const store = useStore();

  async function chooseAgain() {
    const file = await chooseFile('');
    if (file) openSheet(store, 'offerFiles', { did, files: [file] });
  }
  return (
    <>
      <CardLine>{t('p2pFile.gone')}</CardLine>
      <CardButton label={t('p2pFile.sendAgain')} onPress={chooseAgain} />
    </>
  );
}

/** Shows the person who offers a file how much of it the others have downloaded. Shows nothing until somebody begins to download it. */
function OfferProgress({ offered, did }: { offered: OfferedFile; did: Did }) {
  const t = useT();
  const groups = useApp((state) => state.groups);
  const shares = sharesIn(offered, did, groups);
  if (!shares.length) return null;
  const least = Math.min(...shares);
  if (least === 1)
    return <CardLine>{t(isGroupDid(did) ? 'p2pFile.arrivedAt' : 'p2pFile.arrived', { n: shares.length })}</CardLine>;
  return (
    <span className={styles.receiving}>
      <span className={styles.figures}>
        <span>{t('p2pFile.leaving')}</span>
        <span>{Math.floor(least * 100)}%</span>
      </span>
      <ProgressBar value={least} label={t('p2pFile.leaving')} />
    </span>
  );
}

type TransferProps = { manifest: FileManifest; peerDid: Did; progress: TransferProgress | undefined };

/**
 * The button that starts, pauses and opens the download of an offered file. It is one button for all three, so that it keeps its place and
 * the keyboard focus.
 */
function Transfer({ manifest, peerDid, progress }: TransferProps) {
  const t = useT();
  const { fileTransfers } = useServices();
  const { isSaving, notSaved, save } = useSave(manifest);
  const { status, errorMessage } = progress ?? {};
  const problem =
    status === 'paused' ? t('p2pFile.paused') : status === 'canceled' ? t('p2pFile.canceled') : errorMessage;
  return (
    <>
      {progress && status === 'transferring' && <Receiving progress={progress} />}
      {(problem ?? notSaved) && (
        <span className={styles.problem} data-error={!problem || status === 'error' || undefined} role="status">
          {problem ?? notSaved}
        </span>
      )}
      {status === 'transferring' ? (
        <CardButton label={t('p2pFile.pause')} onPress={() => fileTransfers.pauseTransfer(manifest.fileId)} />
      ) : status === 'assembling' ? (
        <CardButton label={t('p2pFile.assembling')} isBusy />
      ) : status === 'completed' ? (
        <CardButton label={t('p2pFile.open')} isBusy={isSaving} onPress={save} />
      ) : (
        <CardButton
          label={t('p2pFile.receive')}
          onPress={() => fileTransfers.startOrResumeDownload(manifest, peerDid)}
        />
      )}
    </>
  );
}

function useSave(manifest: FileManifest) {
  const { fileTransfers } = useServices();
  const [isSaving, setSaving] = useState(false);
  const [notSaved, setNotSaved] = useState<string>();

  async function save() {
    setSaving(true);
    setNotSaved(undefined);
    try {
      await fileTransfers.save(manifest);
    } catch (error) {
      console.warn('Failed to assemble blob for save/open', error);
      setNotSaved(errorMessageFor(error, 'p2pFile.damaged'));
    }
    setSaving(false);
  }
  return { isSaving, notSaved, save };
}

/** Formats a duration, such as "3:05", or "1:03:05" from an hour on. */
const clockText = (seconds: number) => {
  const [minutes, rest] = [Math.floor(seconds / 60), String(seconds % 60).padStart(2, '0')];
  return minutes < 60
    ? `${minutes}:${rest}`
    : `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}:${rest}`;
};
const rateText = (kbps: number) => (kbps > 1_024 ? `${(kbps / 1_024).toFixed(1)} MB/s` : `${kbps} KB/s`);

function Receiving({ progress: { percent, speedKbps, etaSeconds } }: { progress: TransferProgress }) {
  const t = useT();
  return (
    <span className={styles.receiving}>
      <span className={styles.figures}>
        <span>
          {rateText(speedKbps)}
          {etaSeconds > 0 && ` · ${t('p2pFile.timeLeft', { time: clockText(etaSeconds) })}`}
        </span>
        <span>{percent}%</span>
      </span>
      <ProgressBar value={percent / 100} label={t('p2pFile.receiving')} />
      <span className={styles.working}>
        <Spinner size={14} /> {t('p2pFile.receiving')}
      </span>
    </span>
  );
}

type ButtonProps = { label: string; isBusy?: boolean; onPress?(): void };

function CardButton({ label, isBusy, onPress }: ButtonProps) {
  function press({ detail }: MouseEvent) {
    // Ignore the second half of a double click. It would pause the download that the first half started, or save the file twice.
    if (isBusy || detail > 1) return;
    Haptics.light();
    onPress?.();
  }
  return (
    <button type="button" className={styles.button} tabIndex={-1} aria-busy={isBusy} onClick={press}>
      {isBusy && <Spinner size={16} />} {label}
    </button>
  );
}
