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
  /** A second line of text under the sheet's title. */
  second?: ReactNode;
  /** Buttons to the right of the sheet's title, before the close button. */
  actions?: ReactNode;
  children: ReactNode;
  /** The bottom of the sheet, which stays visible while the user scrolls the content. Put the button that finishes the task here. */
  footer?: ReactNode;
  /** Makes the sheet open at its full height. Use this for lists that get longer or shorter while they are loaded or searched. */
  tall?: boolean;
  /** Removes the margin around the sheet's content, so that rows reach the edges of the sheet. */
  flush?: boolean;
  /**
   * Whether the sheet is a menu: a list of actions, each of which also closes the sheet. In a wide window, a menu opens next to the button
   * that the user pressed.
   */
  menu?: boolean;
  /**
   * Set this if the sheet has only text, and no buttons or fields. The text can then get the focus, so that the user can scroll it by
   * keyboard.
   */
  toRead?: boolean;
  /**
   * Called after the user has closed the sheet: by a swipe, Escape, Back, a tap outside it, its close button or a button that uses
   * `useCloseLayer`.
   */
  onClose(): void;
};

/**
 * If the user has pulled the sheet down by more than this when they release it, the sheet closes. The usual limit of half the height would
 * be too far for a thumb if the sheet is tall.
 */
const PULL_SHEET_DOWN_TO_CLOSE_PX = 140;
const pulledPx = (popup: HTMLElement) => Number.parseFloat(popup.style.getPropertyValue('--drawer-swipe-movement-y'));

/**
 * Returns a CSS grid that places a menu next to the button that opened it: below or above the button, and to its right or left, wherever
 * there is more room. If the menu is too large for that place, it covers the button.
 */
function besideOpener({ left, right, top, bottom }: DOMRect) {
  const before = (px: number) => `minmax(0, ${px}px) max-content minmax(0, 1fr)`;
  const after = (px: string) => `minmax(0, 1fr) max-content minmax(0, ${px})`;
  const rows = top + bottom < innerHeight ? before(bottom) : after(`calc(${innerHeight - top}px - var(--seen-bottom))`);
  const columns = left + right < innerWidth ? before(left) : after(`${innerWidth - right}px`);
  return { gridTemplate: `${rows} / ${columns}` };
}

/**
 * A sheet for choices and small tasks. It slides in from the bottom of the screen, or opens in the middle of a wide window. To close it,
 * remove the component.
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
                if (pulledPx(currentTarget) > PULL_SHEET_DOWN_TO_CLOSE_PX) layer.close();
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
