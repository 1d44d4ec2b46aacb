import { Dialog as Base } from '@base-ui/react/dialog';
import type { ReactNode } from 'react';
import styles from './Dialog.module.css';
import { CloseLayerContext, useLayer } from './useLayer';

export type DialogProps = {
  /** A picture above the title. */
  head?: ReactNode;
  title: ReactNode;
  /** What it is about, in a sentence or two; read aloud with the title. */
  text?: ReactNode;
  children?: ReactNode;
  /** Buttons, the likely one last. */
  actions?: ReactNode;
  /** Called when the dialog has gone after Escape, Back or a tap beside it. Without it, none of them closes it. */
  onClose?(): void;
  /** A question that interrupts. */
  alert?: boolean;
};

/** In the middle of the screen, for something short. It is open as long as it is mounted. */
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
