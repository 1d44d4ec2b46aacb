import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { classes } from './classes';
import styles from './FullScreenLayer.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type FullScreenLayerProps = {
  /** The name of the layer that screen readers announce. */
  label: string;
  /**
   * Called after the user has closed the layer: by Escape, Back or a button that uses `useCloseLayer`. Without `onClose`, none of these
   * closes the layer.
   */
  onClose?(): void;
  /**
   * Makes the layer as wide as the window, and dark in every theme, for pictures, the camera and calls. By default, a layer is only as wide
   * as the app's column.
   */
  stage?: boolean;
  /** Makes the layer as wide as the window, with the colours of the current theme. */
  wide?: boolean;
  /** Makes the layer transparent. Its content then has to draw a background. */
  clear?: boolean;
  /**
   * When the layer opens, none of its buttons gets the focus, so that a key that the user presses at that moment does not press a button by
   * accident.
   */
  unfocused?: boolean;
  /**
   * Whether the layer opens by itself, such as that of an incoming call. Then none of its buttons gets the focus, and for a moment taps
   * still go to what is below the layer.
   */
  unasked?: boolean;
  children: ReactNode;
};

/** A layer that covers the whole app, for example with a picture, the QR scanner or a call. To close it, remove the component. */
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
