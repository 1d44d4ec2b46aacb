/*
 * Draws a call over the whole screen, from the `CallUiState` that it is given. `CallOverlay`
 * decides from the phase whether the call may be minimized and wraps `Stage` in a layer that
 * closes accordingly. `Stage` lays out the pictures, the status, the badges and the buttons. The
 * call itself is not changed here: minimizing goes through the call controller, and the other
 * actions are left to `CallControls`. The one piece of local state is whether the security sheet
 * is open.
 */
import { Minimize2, ShieldCheck, Signal } from 'lucide-react';
import { useState } from 'react';
import { Haptics } from '../device/haptics';
import { useT } from '../foundation/LocaleProvider';
import { classes, FullScreenLayer, IconButton, useCloseLayer } from '../ui';
import { CallControls } from './CallControls';
import styles from './CallOverlay.module.css';
import { CallPicture } from './CallPicture';
import { CallSecuritySheet } from './CallSecuritySheet';
import { CallStatus } from './CallStatus';
import type { CallUiState } from './callState';
import { LOCAL_CALL_VIDEO_CSS_CLASS, REMOTE_CALL_VIDEO_CSS_CLASS } from './mediaElements';
import { useCallController } from './useCallController';

/**
 * Needs an entry for each value of `networkQuality`, as `Stage` uses that value directly as the
 * key.
 */
const CALL_CONNECTION_QUALITY_TRANSLATION_KEYS = {
  good: 'call.netGood',
  moderate: 'call.netModerate',
  poor: 'call.netPoor',
} as const;

/** The call on the full screen. Escape and Back shrink a running call to the small window, but do nothing while it rings. */
export function CallOverlay({ call, unasked }: { call: CallUiState; unasked: boolean }) {
  const { toggleCallMinimized } = useCallController();
  // Any other phase leaves `onClose` undefined and hides the minimize button, so both ways of
  // shrinking the call follow this one condition.
  const canMinimize = call.phase === 'connecting' || call.phase === 'connected';
  return (
    <FullScreenLayer
      label={call.peerName}
      stage
      unfocused
      unasked={unasked}
      onClose={canMinimize ? toggleCallMinimized : undefined}
    >
      <Stage call={call} canMinimize={canMinimize} />
    </FullScreenLayer>
  );
}

/**
 * A component of its own because it calls `useCloseLayer`, which has to happen inside the
 * `FullScreenLayer` that `CallOverlay` renders.
 */
function Stage({ call, canMinimize }: { call: CallUiState; canMinimize: boolean }) {
  const t = useT();
  // Closing the layer leads to its `onClose`, which is `toggleCallMinimized`. The button thus
  // takes the same path as Escape and Back instead of calling the controller itself.
  const minimize = useCloseLayer();
  // Until a quality is reported, the connection counts as good, so the badge of a connected call
  // has a text from the start.
  const { peerName, mode, phase, note, remoteStream, securityMetrics, networkQuality = 'good', isScreenSharing } = call;
  const [isSheetOpen, setSheetOpen] = useState(false);
  const isVideo = mode === 'video';
  // Undefined as long as there are no security metrics. The badge then appears without a code, and
  // can still be pressed.
  const code = securityMetrics?.shortVerificationCode;

  // The user's own picture is mirrored like a mirror image, except while the screen is shared,
  // since text would be reversed. The large initial fills in for a missing remote picture, in
  // voice calls as well. Spreading the name splits it by code points, so an emoji at the start is
  // not cut in half, and an empty name shows nothing.
  return (
    <div className={styles.stage}>
      {isVideo && (
        <>
          <CallPicture stream={remoteStream} className={classes(styles.remote, REMOTE_CALL_VIDEO_CSS_CLASS)} />
          <CallPicture
            stream={call.localStream}
            className={classes(styles.local, !isScreenSharing && styles.mirrored, LOCAL_CALL_VIDEO_CSS_CLASS)}
          />
        </>
      )}
      <header className={styles.top}>
        {canMinimize && (
          <IconButton label={t('call.minimize')} className={styles.minimize} onClick={minimize}>
            <Minimize2 size={22} />
          </IconButton>
        )}
        <h2 className={styles.name}>{peerName}</h2>
        {/* Screen readers announce changes of the call's phase, but not the running time. */}
        <p className={styles.status} role={phase === 'connected' ? 'timer' : 'status'}>
          <CallStatus call={call} />
        </p>
        <div className={styles.badges}>
          <button
            type="button"
            className={styles.badge}
            onClick={() => {
              Haptics.light();
              // The sheet is rendered inside the stage, so it goes away with it when the call is
              // minimized, and it is closed when the call is opened again.
              setSheetOpen(true);
            }}
          >
            <ShieldCheck size={14} aria-hidden="true" />
            <span className="visually-hidden">{t('call.securityTitle')}</span>
            {t('call.secure')}
            {code && <strong className={styles.code}>{code}</strong>}
          </button>
          {phase === 'connected' && (
            <span className={styles.badge} data-quality={networkQuality}>
              <Signal size={14} aria-hidden="true" />
              {t(CALL_CONNECTION_QUALITY_TRANSLATION_KEYS[networkQuality])}
            </span>
          )}
          {phase === 'connected' && isScreenSharing && <span className={styles.badge}>{t('sharingScreen')}</span>}
        </div>
        {note && (
          <p className={styles.note} data-warning={phase === 'connected' || undefined}>
            {note}
          </p>
        )}
      </header>
      {!(isVideo && remoteStream) && (
        <div className={styles.initial} aria-hidden="true">
          {[...peerName][0]?.toUpperCase()}
        </div>
      )}
      <footer className={styles.bottom}>
        <CallControls call={call} />
      </footer>
      {isSheetOpen && <CallSecuritySheet call={call} onClose={() => setSheetOpen(false)} />}
    </div>
  );
}
