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
  /** One line under the title. */
  second?: ReactNode;
  /** At the right of the title, before the close button. */
  actions?: ReactNode;
  children: ReactNode;
  /** Stays in sight while the rest scrolls: the button that finishes. */
  footer?: ReactNode;
  /** As high as the screen allows from the start, for lists that load or are searched. */
  tall?: boolean;
  /** The content is rows that reach the edges. */
  flush?: boolean;
  /** A list of things to do, each of which closes it. In a wide window it opens where it was asked for. */
  menu?: boolean;
  /** There may be nothing to press: then the keyboard scrolls the content itself. */
  toRead?: boolean;
  /** Called when the sheet has gone after a swipe, Escape, Back, its close button or a tap above it. */
  onClose(): void;
};

/** So far a finger pulls down any sheet to close it: half of a tall one would be more than a thumb reaches. */
const ENOUGH_PX = 140;
const pulledPx = (popup: HTMLElement) => Number.parseFloat(popup.style.getPropertyValue('--drawer-swipe-movement-y'));

/**
 * The grid whose middle cell is the menu: below or above what opened it, and to its right or left, wherever there is more room. The
 * distance to the opener shrinks where the menu would not fit otherwise.
 */
function besideOpener({ left, right, top, bottom }: DOMRect) {
  const before = (px: number) => `minmax(0, ${px}px) max-content minmax(0, 1fr)`;
  const after = (px: string) => `minmax(0, 1fr) max-content minmax(0, ${px})`;
  const rows = top + bottom < innerHeight ? before(bottom) : after(`calc(${innerHeight - top}px - var(--seen-bottom))`);
  const columns = left + right < innerWidth ? before(left) : after(`${innerWidth - right}px`);
  return { gridTemplate: `${rows} / ${columns}` };
}

/**
 * For choices and small tasks. It comes from below, and in a wide window it is a dialog in the middle. It is open as long as it is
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
                if (pulledPx(currentTarget) > ENOUGH_PX) layer.close();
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
