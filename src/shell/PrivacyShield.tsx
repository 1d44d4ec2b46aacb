import { FileUp, Lock, Send, ShieldCheck } from 'lucide-react';
import { type HTMLAttributes, useEffect } from 'react';
import { useApp, useStore } from '../foundation/app';
import { contactDisplayName } from '../foundation/displayNames';
import { useT } from '../foundation/LocaleProvider';
import type { Did } from '../foundation/records';
import { useThreadContact } from '../thread/composer/useThreadContact';
import { useFileDrop } from '../thread/useFileDrop';
import styles from './PrivacyShield.module.css';

/**
 * When the user returns to the app, the cover over it is removed after this delay. Without it, the cover would flicker while another window
 * opens, because the focus may then move back and forth.
 */
const HIDE_PRIVACY_SCREEN_ON_RETURN_DELAY_MS = 160;

/** Covers the app while the user is elsewhere: in the phone's list of apps, and behind other windows. */
export function PrivacyShield() {
  const store = useStore();
  const isShown = useApp((state) => state.isShielded);

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const show = () => {
      clearTimeout(timer);
      store.set('isShielded', true);
    };
    const hide = () => {
      clearTimeout(timer);
      timer = setTimeout(() => store.set('isShielded', false), HIDE_PRIVACY_SCREEN_ON_RETURN_DELAY_MS);
    };
    const follow = () => (document.hidden ? show() : hide());
    document.addEventListener('visibilitychange', follow);
    addEventListener('blur', show);
    addEventListener('focus', hide);
    return () => {
      clearTimeout(timer);
      store.set('isShielded', false);
      document.removeEventListener('visibilitychange', follow);
      removeEventListener('blur', show);
      removeEventListener('focus', hide);
    };
  }, [store]);

  const openDid = useApp((state) => (state.inThread && !state.appLocked ? state.activeContactDid : ''));
  if (!isShown) return null;
  return openDid ? <ShieldOverChat did={openDid} /> : <Shield />;
}

type ShieldProps = Pick<HTMLAttributes<HTMLElement>, 'onDragEnter' | 'onDragLeave' | 'onDragOver' | 'onDrop'> & {
  /** The name of the chat that would get the dragged files. */
  dropFor?: string;
};

function Shield({ dropFor, ...handlers }: ShieldProps) {
  const t = useT();
  const [Sign, Mark] = dropFor ? [FileUp, Send] : [ShieldCheck, Lock];
  return (
    <div className={styles.shield} aria-hidden="true" {...handlers}>
      <Sign size={56} />
      <strong>{dropFor ?? 'Halvex'}</strong>
      <span className={styles.caption}>
        <Mark size={14} /> {t(dropFor ? 'thread.dropSend' : 'app.privacyShieldActive')}
      </span>
    </div>
  );
}

/** Covers the open chat while another window is in front, but accepts files that are dragged from that window into the chat. */
function ShieldOverChat({ did }: { did: Did }) {
  const contact = useThreadContact(did);
  const { isOver, handlers } = useFileDrop(contact);
  return <Shield {...handlers} dropFor={isOver ? contactDisplayName(contact) : undefined} />;
}
