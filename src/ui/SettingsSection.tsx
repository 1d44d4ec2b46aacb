import { type ReactNode, useEffect, useRef } from 'react';
import { Haptics } from '../device/haptics';
import { type AppState, useApp, useStore } from '../foundation/app';
import { SettingsRow, type SettingsRowProps } from './SettingsRow';
import styles from './SettingsSection.module.css';

export type SettingsSectionProps = Pick<SettingsRowProps, 'icon' | 'title' | 'value'> & {
  id: NonNullable<AppState['settingsSection']>;
  /** What it is about, above the rest. */
  intro?: ReactNode;
  children?: ReactNode;
};

/** A row of the Me tab that opens a body under it, and closes the one that was open. */
export function SettingsSection({ id, intro, children, ...row }: SettingsSectionProps) {
  const store = useStore();
  const isOpen = useApp((state) => state.settingsSection === id);
  const body = useRef<HTMLDivElement>(null);

  const wasPressed = useRef(false);

  // What closes above takes the row with it, perhaps out of sight. Where a button elsewhere leads here, the body may still grow.
  useEffect(() => {
    const section = body.current?.parentElement?.parentElement;
    if (isOpen) section?.scrollIntoView({ block: wasPressed.current ? 'nearest' : 'start' });
    wasPressed.current = false;
  }, [isOpen]);

  function toggle() {
    Haptics.light();
    wasPressed.current = true;
    store.set('settingsSection', isOpen ? null : id);
  }

  return (
    <SettingsRow {...row} expanded={isOpen} onPress={toggle}>
      {isOpen && (
        <div ref={body} data-settings-section={id} className={styles.body}>
          {intro && <p>{intro}</p>}
          {children}
        </div>
      )}
    </SettingsRow>
  );
}
