import { type ReactNode, useEffect, useRef } from 'react';
import { Haptics } from '../device/haptics';
import { type AppState, useApp, useStore } from '../foundation/app';
import { SettingsRow, type SettingsRowProps } from './SettingsRow';
import styles from './SettingsSection.module.css';

export type SettingsSectionProps = Pick<SettingsRowProps, 'icon' | 'title' | 'value'> & {
  id: NonNullable<AppState['settingsSection']>;
  /** An explanation above the section's other content. */
  intro?: ReactNode;
  children?: ReactNode;
};

/** A row of the Me tab that opens its content below it, and closes the row that was open. */
export function SettingsSection({ id, intro, children, ...row }: SettingsSectionProps) {
  const store = useStore();
  const isOpen = useApp((state) => state.settingsSection === id);
  const body = useRef<HTMLDivElement>(null);

  const wasPressed = useRef(false);

  // Scroll to the section that has opened, because another section that closes above it may move it out of view. If a button elsewhere
  // opened the section, show it at the top, because its content may still grow.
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
