import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { classes } from './classes';
import styles from './FullScreenLayer.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type FullScreenLayerProps = {
  /** The layer's name for screen readers. */
  label: string;
  /** Called after the layer has closed by Escape or Back. Without this, neither closes it. */
  onClose?(): void;
  /** Fills the whole window and is always dark, for pictures, the camera and calls. By default it is as wide as the app's column. */
  stage?: boolean;
  /** Fills the whole window, in the theme of the app. */
  wide?: boolean;
  /** Makes the layer transparent. Its content then needs a background of its own. */
  clear?: boolean;
  /** At first no button gets the focus, because the user's next key would press it. */
  unfocused?: boolean;
  /** For a layer that opens by itself. No button gets the focus, and for a moment taps go to what was there before. */
  unasked?: boolean;
  children: ReactNode;
};

/** Covers the whole app, for example with a picture, the scanner or a call. It is open as long as it is mounted. */
export function FullScreenLayer(props: FullScreenLayerProps) {
  const { label, onClose, stage, wide, clear, unasked, unfocused = unasked, children } = props;
  const layer = useLayer('fullScreen', onClose);
  return (
    <CloseLayerContext value={layer.close}>
      <Base.Root {...layer.root}>
        <Base.Portal {...layer.portal}>
          <Base.Popup
            {...layer.popup}
            className={classes(styles.popup, stage && styles.stage, wide && styles.wide, clear && styles.clear)}
            data-theme={stage ? 'dark' : undefined}
            aria-label={label}
            initialFocus={unfocused ? layer.popup.ref : undefined}
          >
            <div className={classes(styles.column, unasked && styles.unasked)}>{children}</div>
          </Base.Popup>
        </Base.Portal>
      </Base.Root>
    </CloseLayerContext>
  );
}
