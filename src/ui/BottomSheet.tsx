import { Drawer } from '@base-ui/react/drawer';
import { X } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useT } from '../foundation/LocaleProvider';
import styles from './BottomSheet.module.css';
import { classes } from './classes';
import { IconButton } from './IconButton';
import { lastPress } from './lastPress';
import { moveByArrows } from './moveByArrows';
import { CloseLayerContext, useLayer } from './useLayer';

export type BottomSheetProps = {
  title: ReactNode;
  /** A second line under the sheet's title. */
  second?: ReactNode;
  /** Buttons to the right of the sheet's title, before the close button. */
  actions?: ReactNode;
  children: ReactNode;
  /** The bottom of the sheet, which stays visible while the content scrolls. It is for the button that finishes the task. */
  footer?: ReactNode;
  /** Opens the sheet with its full height, for lists that are loaded or searched. */
  tall?: boolean;
  /** Leaves no margin around the sheet's content, for rows that reach the edges. */
  flush?: boolean;
  /**
   * Whether the sheet is a menu: a list of actions, each of which closes the sheet. In a wide window, a menu opens next to the button that
   * was pressed.
   */
  menu?: boolean;
  /** Set this if the sheet has no buttons or fields. Its content can then get the focus, so that the keyboard can scroll it. */
  toRead?: boolean;
  /** Called after the sheet has closed by a swipe, Escape, Back, its close button or a tap outside it. */
  onClose(): void;
};

/**
 * A sheet that was pulled down by more than this closes when it is released. Half the height of a tall sheet would be too far for a thumb.
 */
const PULL_SHEET_TO_CLOSE_PX = 140;
const pulledPx = (popup: HTMLElement) => Number.parseFloat(popup.style.getPropertyValue('--drawer-swipe-movement-y'));

/**
 * A CSS grid that places a menu next to the button that opened it: below or above, and to the right or left, wherever there is more room.
 * If the menu would not fit, it moves closer to the button.
 */
function besideOpener({ left, right, top, bottom }: DOMRect) {
  const before = (px: number) => `minmax(0, ${px}px) max-content minmax(0, 1fr)`;
  const after = (px: string) => `minmax(0, 1fr) max-content minmax(0, ${px})`;
  const rows = top + bottom < innerHeight ? before(bottom) : after(`calc(${innerHeight - top}px - var(--seen-bottom))`);
  const columns = left + right < innerWidth ? before(left) : after(`${innerWidth - right}px`);
  return { gridTemplate: `${rows} / ${columns}` };
}

/**
 * A sheet for choices and small tasks. It slides in from below, or opens in the middle of a wide window. It is open as long as it is
 * mounted.
 */
export function BottomSheet({
  title,
  second,
  actions,
  children,
  footer,
  tall,
  flush,
  menu,
  toRead,
  onClose,
}: BottomSheetProps) {
  const t = useT();
  const layer = useLayer('sheet', onClose);
  const [opener] = useState(lastPress);
  const isMenu = (menu && opener !== undefined) || undefined;
  return (
    <CloseLayerContext value={layer.close}>
      <Drawer.Root {...layer.root}>
        <Drawer.Portal {...layer.portal}>
          <Drawer.Backdrop className={styles.backdrop} data-menu={isMenu} forceRender />
          <Drawer.Viewport className={styles.viewport} data-menu={isMenu} style={isMenu && besideOpener(opener!)}>
            <Drawer.Popup
              {...layer.popup}
              className={styles.popup}
              data-tall={tall || undefined}
              onTouchEndCapture={({ currentTarget }) => {
                if (pulledPx(currentTarget) > PULL_SHEET_TO_CLOSE_PX) layer.close();
              }}
              onKeyDown={moveByArrows}
            >
              <div className={styles.grip} aria-hidden="true" />
              <header className={styles.header}>
                <div className={styles.heading}>
                  <Drawer.Title className={styles.title}>{title}</Drawer.Title>
                  {second && <Drawer.Description className={styles.second}>{second}</Drawer.Description>}
                </div>
                {actions}
                <IconButton label={t('common.close')} onClick={layer.close}>
                  <X size={22} />
                </IconButton>
              </header>
              <Drawer.Content className={classes(styles.body, flush && styles.flush)} tabIndex={toRead ? 0 : undefined}>
                {children}
              </Drawer.Content>
              {footer && <footer className={styles.footer}>{footer}</footer>}
            </Drawer.Popup>
          </Drawer.Viewport>
        </Drawer.Portal>
      </Drawer.Root>
    </CloseLayerContext>
  );
}
