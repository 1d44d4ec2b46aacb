import { type ReactNode, useEffect, useRef } from 'react';
import { Haptics } from '../device/haptics';
import { type AppState, useApp, useStore } from '../foundation/app';
import { SettingsRow, type SettingsRowProps } from './SettingsRow';
import styles from './SettingsSection.module.css';

export type SettingsSectionProps = Pick<SettingsRowProps, 'icon' | 'title' | 'value'> & {
  id: NonNullable<AppState['settingsSection']>;
  /** A text at the top of the opened section that explains what it is for. */
  intro?: ReactNode;
  children?: ReactNode;
};

/** A row of the Me tab that opens and closes a section of settings below it. Only one section is open at a time. */
export function SettingsSection({ id, intro, children, ...row }: SettingsSectionProps) {
  const store = useStore();
  const isOpen = useApp((state) => state.settingsSection === id);
  const body = useRef<HTMLDivElement>(null);

  const wasPressed = useRef(false);

  // When this section opens, another one above it may close, which can move this one out of view. So scroll to this section. If it was not
  // opened by its own row, show it at the top of the screen, because its content may still get longer.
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
