import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { classes } from './classes';
import styles from './FullScreenLayer.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type FullScreenLayerProps = {
  /** The layer's name for screen readers. */
  label: string;
  /**
   * Called after the user has closed the layer by Escape or Back. If `onClose` is missing, the user cannot close the layer in these ways.
   */
  onClose?(): void;
  /**
   * Makes the layer as wide as the window and always dark, for pictures, the camera and calls. By default, a layer is as wide as the app's
   * column.
   */
  stage?: boolean;
  /** Makes the layer as wide as the window, in the theme of the app. */
  wide?: boolean;
  /** Makes the layer transparent. Its content then needs a background of its own. */
  clear?: boolean;
  /** Gives the focus to no button when the layer opens, so that the next key does not press one by accident. */
  unfocused?: boolean;
  /**
   * Whether the layer opens without an action of the user. Then no button gets the focus, and for a moment taps go to what is below the
   * layer.
   */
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
