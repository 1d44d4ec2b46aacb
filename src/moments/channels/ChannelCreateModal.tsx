import { useState } from 'react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { BottomSheet, Button, SegmentedControl, TextArea, TextField, useCloseLayer } from '../../ui';
import styles from './ChannelCreateModal.module.css';
import { ChannelStore, DEFAULT_CHANNEL_ICON } from './ChannelStore';
import { channelContact } from './channelContacts';

const CHANNEL_ICONS = [DEFAULT_CHANNEL_ICON, '🚀', '🔥', '⚡', '🌐', '💎', '🎯', '🛡️'];
const MAX_CHANNEL_NAME_CHARS = 40;
const MAX_CHANNEL_DESCRIPTION_CHARS = 200;

/** Creates a channel, in which only its creator can write. So far, a channel exists only on the user's device. */
export function ChannelCreateModal({ onClose }: { onClose(): void }) {
  const t = useT();
  const [icon, setIcon] = useState(DEFAULT_CHANNEL_ICON);
  const [name, setName] = useState('');
  const [description, setDescription] = useState('');
  const [type, setType] = useState<'public' | 'private'>('public');
  const channel = { name, description, isPublic: type === 'public', avatarEmoji: icon };
  return (
    <BottomSheet title={t('channel.createTitle')} footer={<Buttons channel={channel} />} onClose={onClose}>
      <div className={styles.icons} role="radiogroup" aria-label={t('channel.icon')}>
        {CHANNEL_ICONS.map((emoji) => (
          // biome-ignore lint/a11y/useSemanticElements: a button looks the same in every browser
          <button
            key={emoji}
            type="button"
            role="radio"
            aria-checked={emoji === icon}
            className={styles.icon}
            onClick={() => setIcon(emoji)}
          >
            {emoji}
          </button>
        ))}
      </div>
      <div className={styles.fields}>
        <TextField
          label={`${t('channel.name')} *`}
          placeholder={t('channel.namePlaceholder')}
          value={name}
          onChange={setName}
          maxLength={MAX_CHANNEL_NAME_CHARS}
          required
          autoComplete="off"
        />
        <TextArea
          label={t('channel.desc')}
          placeholder={t('channel.descPlaceholder')}
          value={description}
          onChange={setDescription}
          minRows={3}
          maxLength={MAX_CHANNEL_DESCRIPTION_CHARS}
        />
        <SegmentedControl<'public' | 'private'>
          label={t('channel.type')}
          options={[
            { value: 'public', label: t('channel.public'), hint: t('channel.publicHint') },
            { value: 'private', label: t('channel.private'), hint: t('channel.privateHint') },
          ]}
          value={type}
          onChange={setType}
        />
      </div>
      <p className={styles.note}>{t('channel.onlyHere')}</p>
    </BottomSheet>
  );
}

type ButtonsProps = { channel: { name: string; description: string; isPublic: boolean; avatarEmoji: string } };

function Buttons({ channel }: ButtonsProps) {
  const t = useT();
  const close = useCloseLayer();
  const store = useStore();
  const { threads } = useServices();
  const me = useApp((state) => state.myIdentity?.did ?? '');
  const [isDone, setDone] = useState(false);

  function create() {
    setDone(true);
    const contact = channelContact(ChannelStore.createChannel({ ...channel, creatorDid: me }));
    store.set('contacts', (all) => [contact, ...all.filter(({ did }) => did !== contact.did)]);
    close();
    threads.openThread(contact.did);
  }

  return (
    <>
      <Button onClick={close}>{t('common.cancel')}</Button>
      <Button variant="primary" disabled={!channel.name.trim() || isDone} onClick={create}>
        {t('common.confirm')}
      </Button>
    </>
  );
}
