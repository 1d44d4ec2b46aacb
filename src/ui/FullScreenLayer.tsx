import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import { classes } from './classes';
import styles from './FullScreenLayer.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type FullScreenLayerProps = {
  /** Its name for screen readers. */
  label: string;
  /** Called when the layer has gone after Escape or Back. Without it, neither closes it. */
  onClose?(): void;
  /** The whole window, always dark: pictures, camera, calls. Otherwise it is as wide as the app's column. */
  stage?: boolean;
  /** The whole window, in the theme of the app. */
  wide?: boolean;
  /** What lies below shows through: the content brings a ground of its own. */
  clear?: boolean;
  /** No button has the focus at first, or the next key would press it. */
  unfocused?: boolean;
  /** It opens by itself, perhaps while somebody is typing or tapping: it is unfocused, and takes no tap of its first moment. */
  unasked?: boolean;
  children: ReactNode;
};

/** Covers the app: viewers, scanner, calls, feed. It is open as long as it is mounted. */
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
