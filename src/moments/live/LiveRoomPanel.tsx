import { ChevronDown, ChevronUp, Mic, MicOff, PhoneOff, Radio, Users } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useServices } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { Button, IconButton, Tag } from '../../ui';
import styles from './LiveRoomPanel.module.css';
import type { LiveRoomState } from './liveRoomState';

/** The heights of the sound bars. They show whether the microphone is on, not how loud it is. */
const LIVE_BROADCAST_SOUND_BAR_HEIGHTS_PX = [8, 16, 24, 14, 28, 20, 12, 22, 16, 10];
const TRADING_TIP_SENT_BY_LIVE_BROADCAST_BUTTON = '发车 SOL 现价做多 目标125 止损98';

type Props = {
  room: LiveRoomState;
  /** Sends the speaker's trading tip into the open conversation. So far, the tip is always the same sample text. */
  onDispatchStrategy(text: string): void;
};

/** The live broadcast in which the user speaks or listens, shown above the open conversation. */
export function LiveRoomPanel({ room, onDispatchStrategy }: Props) {
  const t = useT();
  const { liveRoom } = useServices();
  const [isOpen, setOpen] = useState(true);
  const { isHost, isMuted, hostName, audienceCount } = room;

  if (!isOpen)
    return (
      <button
        type="button"
        className={styles.pill}
        aria-expanded={false}
        onClick={() => {
          Haptics.light();
          setOpen(true);
        }}
      >
        <Radio size={16} className={styles.live} aria-hidden="true" />
        {isHost ? t('live.live') : t('live.roomOf', { name: hostName })}
        <Users size={14} aria-hidden="true" />
        {audienceCount}
        <ChevronUp size={16} aria-hidden="true" />
      </button>
    );

  return (
    <section className={styles.panel} aria-label={t('live.title')}>
      <header className={styles.header}>
        <Radio size={18} className={styles.live} aria-hidden="true" />
        <h2>{t('live.title')}</h2>
        <Tag tone="warning">{t('live.badge')}</Tag>
        <IconButton label={t('live.collapse')} onClick={() => setOpen(false)}>
          <ChevronDown size={20} />
        </IconButton>
      </header>
      <p className={styles.title}>{room.title}</p>
      <p className={styles.second}>
        {t('live.host', { name: hostName })} · {t('live.listeners', { n: audienceCount })}
      </p>
      <p className={styles.second}>{t('live.onlyHere')}</p>
      <div className={styles.bars} data-muted={isMuted || undefined} aria-hidden="true">
        {LIVE_BROADCAST_SOUND_BAR_HEIGHTS_PX.map((height, i) => (
          <span key={i} style={{ height: isMuted ? 4 : height }} />
        ))}
      </div>
      <div className={styles.controls}>
        {isHost ? (
          <>
            <Button small icon={isMuted ? <MicOff size={18} /> : <Mic size={18} />} onClick={liveRoom.toggleMute}>
              {t(isMuted ? 'live.muted' : 'live.speaking')}
            </Button>
            <Button
              small
              onClick={() => {
                Haptics.medium();
                onDispatchStrategy(TRADING_TIP_SENT_BY_LIVE_BROADCAST_BUTTON);
              }}
            >
              {t('live.signal')}
            </Button>
          </>
        ) : (
          <span className={styles.second}>{t('live.listening')}</span>
        )}
        <IconButton label={t('live.leave')} variant="danger" onClick={liveRoom.leaveBroadcast}>
          <PhoneOff size={20} />
        </IconButton>
      </div>
    </section>
  );
}
