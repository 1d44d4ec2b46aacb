import type { LucideIcon } from 'lucide-react';
import { type HapticKind, Haptics } from '../device/haptics';
import { SettingsRow } from './SettingsRow';
import { useCloseLayer } from './useLayer';

export type MenuEntryProps = {
  icon: LucideIcon;
  title: string;
  haptic?: HapticKind;
  danger?: boolean;
  onPress(): void;
};

/** An action in a menu. Pressing it also closes the sheet that contains the menu. */
export function MenuEntry({ icon: Icon, title, haptic = 'light', danger, onPress }: MenuEntryProps) {
  const close = useCloseLayer();
  return (
    <SettingsRow
      icon={<Icon size={20} />}
      title={title}
      chevron={false}
      danger={danger}
      onPress={() => {
        Haptics.trigger(haptic);
        close();
        onPress();
      }}
    />
  );
}
