/** The components from which all screens are built, such as buttons, sheets and lists. They know nothing of chats. */
export { AboveLayers } from './AboveLayers';
export { Avatar, type AvatarProps } from './Avatar';
export { Banner, type BannerProps, type BannerTone } from './Banner';
export { BottomSheet, type BottomSheetProps } from './BottomSheet';
export { Button, type ButtonProps } from './Button';
export { Checkbox, type CheckboxProps } from './Checkbox';
export { Chip, type ChipProps } from './Chip';
export { CodeBlock, type CodeBlockProps } from './CodeBlock';
export { ConnectionDot, type ConnectionDotProps } from './ConnectionDot';
export { ContactAvatar, type ContactAvatarProps } from './ContactAvatar';
export { CountBadge, type CountBadgeProps } from './CountBadge';
export { classes } from './classes';
export { Dialog, type DialogProps } from './Dialog';
export { EmptyState, type EmptyStateProps } from './EmptyState';
export { FullScreenLayer, type FullScreenLayerProps } from './FullScreenLayer';
export { Highlight } from './Highlight';
export { IconButton, type IconButtonProps } from './IconButton';
export { isEnter } from './isEnter';
export { ListRow, type ListRowProps } from './ListRow';
export { LongList } from './LongList';
export { lazyScreen } from './lazyScreen';
export { MenuEntry, type MenuEntryProps } from './MenuEntry';
export { OverlayRoot, type OverlayRootProps, QuestionHost } from './OverlayRoot';
export { type ConfirmOptions, createOverlays, type Overlays, type PromptOptions } from './overlays';
export { PageHeader, type PageHeaderProps } from './PageHeader';
export { PasswordField, type PasswordFieldProps } from './PasswordField';
export { PillTabs, type PillTabsProps } from './PillTabs';
export { PinField, type PinFieldProps } from './PinField';
export { ProgressBar, type ProgressBarProps } from './ProgressBar';
export { QrImage, type QrImageProps } from './QrImage';
export { isChoosingRow, RowList } from './RowList';
export { SearchField, type SearchFieldProps } from './SearchField';
export { Section, type SectionProps } from './Section';
export { SegmentedControl, type SegmentedControlProps } from './SegmentedControl';
export { SettingsRow, type SettingsRowProps } from './SettingsRow';
export { SettingsSection, type SettingsSectionProps } from './SettingsSection';
export { SheetTitle, type SheetTitleProps } from './SheetTitle';
export { Spinner } from './Spinner';
export { Switch, type SwitchProps } from './Switch';
export { QrScannerModal } from './scanner';
export {
  createShownMedia,
  type LoadedMedia,
  type MediaView,
  type ShownMedia,
  useAvatarPhoto,
  useMedia,
} from './shownMedia';
export { sideways } from './sideways';
export { TabBar, type TabBarProps } from './TabBar';
export { Tag, type TagProps } from './Tag';
export { TextArea, type TextAreaProps } from './TextArea';
export { TextField, type TextFieldProps } from './TextField';
export { Toast, type ToastProps } from './Toast';
export { useBriefly } from './useBriefly';
export { useCopy } from './useCopy';
export { useEscape } from './useEscape';
export { useCloseLayer } from './useLayer';
export { useLongPress } from './useLongPress';
export { useSlices } from './useSlices';
