import { Contact, FileLock, Image, type LucideIcon, MapPin, Phone, Video } from 'lucide-react';
import { useRef } from 'react';
import { Haptics } from '../../device/haptics';
import { type App, useServices, useStore } from '../../foundation/app';
import { chooseFiles, PICTURE_FILE_TYPES } from '../../foundation/chooseFile';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { FILE_TYPES_ACCEPTED_BY_FILE_INPUT } from '../../messaging/media/fileTypes';
import { BottomSheet, useCloseLayer } from '../../ui';
import styles from './AttachSheet.module.css';
import { sendContactCard, sendCurrentLocation } from './sharing';
import { useStartCall } from './useStartCall';
import { useThreadContact } from './useThreadContact';

/** Offers everything that can be sent besides text: photos, files, calls, the location and a contact card. */
export function AttachSheet({ did, onClose }: { did: Did; onClose(): void }) {
  const t = useT();
  return (
    <BottomSheet title={t('chatActions.sheetTitle')} menu onClose={onClose}>
      <div className={styles.tiles}>
        <FileTile did={did} icon={Image} title="chatActions.image" accept={PICTURE_FILE_TYPES} />
        <FileTile did={did} icon={FileLock} title="chatActions.file" accept={FILE_TYPES_ACCEPTED_BY_FILE_INPUT} />
        <CallTiles did={did} />
        <ShareTile did={did} icon={MapPin} title="chatActions.location" share={sendCurrentLocation} />
        <ShareTile did={did} icon={Contact} title="chatActions.card" share={sendContactCard} />
      </div>
      <p className={styles.hint}>{t('thread.holdSend')}</p>
    </BottomSheet>
  );
}

type TileProps = { icon: LucideIcon; title: TextKey };

function FileTile({ did, accept, ...tile }: TileProps & { did: Did; accept: string }) {
  const { attachments } = useServices();
  return <Tile {...tile} onPress={async () => attachments.send(did, await chooseFiles(accept))} />;
}

function ShareTile({ did, share, ...tile }: TileProps & { did: Did; share(app: App, did: Did): Promise<void> }) {
  const store = useStore();
  const services = useServices();
  return <Tile {...tile} onPress={() => share({ store, services }, did)} />;
}

function CallTiles({ did }: { did: Did }) {
  const contact = useThreadContact(did);
  const start = useStartCall(contact);
  if (!start) return null;
  const [audio, video] = contact.isGroup
    ? (['chatActions.groupAudio', 'chatActions.groupVideo'] as const)
    : (['chatActions.singleAudio', 'chatActions.singleVideo'] as const);
  return (
    <>
      <Tile icon={Phone} title={audio} onPress={() => start(did, 'audio')} />
      <Tile icon={Video} title={video} onPress={() => start(did, 'video')} />
    </>
  );
}

function Tile({ icon: Icon, title, onPress }: TileProps & { onPress(): unknown }) {
  const t = useT();
  const close = useCloseLayer();
  const isPressed = useRef(false);

  /** Each button of this sheet works only once. Otherwise a second quick tap would press it again while the sheet is closing. */
  function press() {
    if (isPressed.current) return;
    isPressed.current = true;
    Haptics.light();
    close();
    onPress();
  }

  return (
    <button type="button" className={styles.tile} onClick={press}>
      <span className={styles.icon}>
        <Icon size={26} aria-hidden="true" />
      </span>
      {t(title)}
    </button>
  );
}
