import { CalendarClock, Cpu, Flame, KeyRound, Lock, ShieldAlert, ShieldCheck } from 'lucide-react';
import type { ReactNode } from 'react';
import { useApp } from '../../foundation/app';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { ChatMessage } from '../../foundation/records';
import { verifiedRecordFor } from '../../messaging/stored/contactStore';
import { formatTag } from '../../messaging/wording/timeLabels';
import { Button, Dialog, SheetTitle, Tag, useCloseLayer } from '../../ui';
import styles from './MessageCryptoInspector.module.css';
import { messageProtection } from './messageProtection';
import { useThreadScene } from './threadScene';

type Props = { message: ChatMessage; onClose(): void };

/** Shows how a message was encrypted. It only claims what this device has checked for this message. */
export function MessageCryptoInspector({ message, onClose }: Props) {
  const t = useT();
  const { contact } = useThreadScene();
  const { key, suite } = messageProtection(message, contact.isGroup);
  // The person whose safety number the dialog shows. In a group, this is the message's sender, so there is none for the user's own
  // messages.
  const peerDid = contact.isGroup ? message.senderDid : contact.did;
  const verified = useApp((state) => verifiedRecordFor(state.verifiedPeers, peerDid));
  const dateText = (ms: number, options: Intl.DateTimeFormatOptions) =>
    new Date(ms).toLocaleString(formatTag(), options);

  return (
    <Dialog
      title={<SheetTitle icon={<Lock size={18} aria-hidden="true" />}>{t('cryptoInspector.title')}</SheetTitle>}
      actions={<CloseButton label={t('common.close')} />}
      onClose={onClose}
    >
      <div className={styles.status} data-safe={Boolean(suite)}>
        <span>
          <strong>{t(suite ? 'cryptoInspector.pfsGuaranteed' : key)}</strong>
          <span className={styles.peer}>{`${t('cryptoInspector.peer')}: ${contactDisplayName(contact)}`}</span>
        </span>
        <Tag tone={suite ? 'success' : 'warning'}>
          {t(suite ? 'cryptoInspector.guarded' : 'cryptoInspector.attention')}
        </Tag>
      </div>
      <dl className={styles.facts}>
        {suite && (
          <>
            <Fact icon={<KeyRound size={18} />} title={t('cryptoInspector.ratchetEpoch')} detail={t(key)} />
            <Fact icon={<Cpu size={18} />} title={t('cryptoInspector.cipherSuite')} detail={suite} />
          </>
        )}
        {!(contact.isGroup && message.isSelf) && (
          <Fact
            icon={verified ? <ShieldCheck size={18} /> : <ShieldAlert size={18} />}
            title={t('safety.title')}
            detail={
              verified
                ? t('cryptoInspector.verifiedOn', { date: dateText(verified.verifiedAt, { dateStyle: 'medium' }) })
                : t('cryptoInspector.notVerified')
            }
          />
        )}
        {message.expireAt === undefined ? (
          <Fact
            icon={<CalendarClock size={18} />}
            title={t('cryptoInspector.burnInactive')}
            detail={t('cryptoInspector.noExpiry')}
          />
        ) : (
          <Fact
            icon={<Flame size={18} />}
            title={t('cryptoInspector.burnActive')}
            detail={t('cryptoInspector.expiresOn', {
              time: dateText(message.expireAt, { dateStyle: 'medium', timeStyle: 'medium' }),
            })}
          />
        )}
      </dl>
    </Dialog>
  );
}

function Fact({ icon, title, detail }: { icon: ReactNode; title: string; detail: string }) {
  return (
    <div>
      <dt>
        {icon}
        {title}
      </dt>
      <dd>{detail}</dd>
    </div>
  );
}

function CloseButton({ label }: { label: string }) {
  return <Button onClick={useCloseLayer()}>{label}</Button>;
}
