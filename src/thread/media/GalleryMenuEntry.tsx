import { Images } from 'lucide-react';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { MenuEntry } from '../../ui';

export function GalleryMenuEntry({ contact: { did } }: { contact: Contact }) {
  const t = useT();
  const store = useStore();
  return (
    <MenuEntry icon={Images} title={t('media.galleryTitle')} onPress={() => openSheet(store, 'gallery', { did })} />
  );
}
