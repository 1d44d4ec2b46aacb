import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import styles from './Dialog.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type DialogProps = {
  /** A picture or icon above the dialog's title. */
  head?: ReactNode;
  title: ReactNode;
  /** One or two sentences below the dialog's title. Screen readers read them together with the title. */
  text?: ReactNode;
  children?: ReactNode;
  /** The dialog's buttons. The one that the user will most likely press comes last. */
  actions?: ReactNode;
  /**
   * Called after the user has closed the dialog: by Escape, Back, a tap outside it or a button that uses `useCloseLayer`. Without
   * `onClose`, none of these closes the dialog.
   */
  onClose?(): void;
  /** Whether the dialog interrupts the user with a question that they have to answer. Screen readers then announce it as an alert. */
  alert?: boolean;
};

/** A short dialog in the middle of the screen. To close it, remove the component. */
export function Dialog({ head, title, text, children, actions, onClose, alert }: DialogProps) {
  const layer = useLayer('dialog', onClose);
  return (
    <CloseLayerContext value={layer.close}>
      <Base.Root {...layer.root}>
        <Base.Portal {...layer.portal}>
          <Base.Backdrop className={styles.backdrop} forceRender />
          <Base.Popup {...layer.popup} className={styles.popup} role={alert ? 'alertdialog' : 'dialog'}>
            {head}
            <Base.Title className={styles.title}>{title}</Base.Title>
            {text && <Base.Description className={styles.text}>{text}</Base.Description>}
            {children}
            {actions && <div className={styles.actions}>{actions}</div>}
          </Base.Popup>
        </Base.Portal>
      </Base.Root>
    </CloseLayerContext>
  );
}
