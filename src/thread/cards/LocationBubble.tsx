import { MapPin } from 'lucide-react';
import { useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { openSheet } from '../../foundation/sheets';
import type { BodyProps } from './bodyProps';
import { CardFrame, CardLine } from './CardFrame';
import { coordinatesOf } from './mapLinks';

/** A message with a location that somebody shared. The user can open the location in a map app. */
export function LocationBubble({ body }: BodyProps<'location_v1'>) {
  const t = useT();
  const store = useStore();
  const { label, accuracyM } = body;
  return (
    <CardFrame
      icon={<MapPin size={22} />}
      title={label?.trim() || t('bubble.locationShare')}
      action={{ label: `${t('bubble.openMaps')} ↗`, onPress: () => openSheet(store, 'maps', { place: body }) }}
    >
      <CardLine>
        {coordinatesOf(body)}
        {accuracyM !== undefined && ` · ±${Math.round(accuracyM)}m`}
      </CardLine>
    </CardFrame>
  );
}
