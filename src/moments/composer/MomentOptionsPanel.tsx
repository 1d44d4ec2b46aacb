import { AtSign, Circle, CircleCheck, Lock, MapPin, UsersRound } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useApp } from '../../foundation/app';
import { normalizeDid } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Did } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { selectFriends } from '../../messaging/contacts/selectFriends';
import type { MomentVisibility } from '../../protocol/moments';
import { Chip, ContactAvatar, ListRow, LongList, Section, SettingsRow, TextField } from '../../ui';
import type { Draft } from './keptDraft';
import styles from './MomentOptionsPanel.module.css';

const MOMENTS_PRESET_LOCATIONS = ['上海 · 静安区', '北京 · 朝阳区', '深圳 · 南山区', '杭州 · 西湖区', '在家办公'];
const MAX_POST_LOCATION_CHARS = 60;

const AUDIENCE_BUTTONS: readonly [MomentVisibility, TextKey][] = [
  ['all', 'moments.chipAll'],
  ['private', 'moments.chipPrivate'],
  ['include', 'moments.chipInclude'],
  ['exclude', 'moments.chipExclude'],
];

/** The texts for each visibility of a post: the first is shown while no friends are chosen, the second when some are. */
const CURRENT_AUDIENCE_TEXT_KEYS: Record<MomentVisibility, readonly [nobody: TextKey, some: TextKey]> = {
  all: ['moments.viewAll', 'moments.viewAll'],
  private: ['moments.viewPrivate', 'moments.viewPrivate'],
  include: ['moments.viewIncludeNobody', 'moments.viewInclude'],
  exclude: ['moments.viewExcludeNobody', 'moments.viewExclude'],
};

const toggleDidInList = (list: readonly Did[], did: Did): readonly Did[] =>
  list.includes(did) ? list.filter((one) => one !== did) : [...list, did];

type Panel = 'location' | 'visibility' | 'remind';
type Props = { draft: Draft; change(fields: Partial<Draft>): void };

/** The options of a new post: its location, who may see it, and who is mentioned. */
export function MomentOptionsPanel({ draft, change }: Props) {
  const t = useT();
  const [open, setOpen] = useState<Panel | null>(null);
  const { location, visibility, selectedDids, reminderDids } = draft;
  const row = (panel: Panel) => ({
    expanded: open === panel,
    onPress: () => setOpen(open === panel ? null : panel),
  });
  return (
    <div className={styles.options}>
      <Section>
        <SettingsRow
          icon={<MapPin size={20} />}
          title={t('moments.location')}
          value={location || t('moments.noLocation')}
          {...row('location')}
        >
          {open === 'location' && <Location location={location} change={change} />}
        </SettingsRow>
        <SettingsRow
          icon={visibility === 'private' ? <Lock size={20} /> : <UsersRound size={20} />}
          title={t('moments.whoCanView')}
          value={t(CURRENT_AUDIENCE_TEXT_KEYS[visibility][selectedDids.length ? 1 : 0], { n: selectedDids.length })}
          {...row('visibility')}
        >
          {open === 'visibility' && (
            <>
              <div className={styles.chips}>
                {AUDIENCE_BUTTONS.map(([audience, text]) => (
                  <Chip
                    key={audience}
                    selected={audience === visibility}
                    onPress={() => change({ visibility: audience })}
                  >
                    {t(text)}
                  </Chip>
                ))}
              </div>
              {(visibility === 'include' || visibility === 'exclude') && (
                <Friends
                  chosen={selectedDids}
                  nobody="moments.nobodyToChoose"
                  onChange={(dids) => change({ selectedDids: dids })}
                />
              )}
            </>
          )}
        </SettingsRow>
        <SettingsRow
          icon={<AtSign size={20} />}
          title={t('moments.mention')}
          value={
            reminderDids.length ? t('moments.mentionCount', { n: reminderDids.length }) : t('moments.mentionNobody')
          }
          {...row('remind')}
        >
          {open === 'remind' && (
            <Friends
              chosen={reminderDids}
              nobody="moments.nobodyToMention"
              onChange={(dids) => change({ reminderDids: dids })}
            />
          )}
        </SettingsRow>
      </Section>
    </div>
  );
}

function Location({ location, change }: Pick<Draft, 'location'> & Pick<Props, 'change'>) {
  const t = useT();
  const set = (place: string) => change({ location: place });
  return (
    <>
      <TextField
        label={t('moments.location')}
        hideLabel
        placeholder={t('moments.locationPlaceholder')}
        value={location}
        onChange={set}
        maxLength={MAX_POST_LOCATION_CHARS}
      />
      <div className={styles.chips}>
        <Chip selected={!location} onPress={() => set('')}>
          {t('moments.clearLocation')}
        </Chip>
        {MOMENTS_PRESET_LOCATIONS.map((place) => (
          <Chip key={place} selected={location === place} onPress={() => set(place)}>
            {place}
          </Chip>
        ))}
      </div>
    </>
  );
}

type FriendsProps = { chosen: readonly Did[]; nobody: TextKey; onChange(chosen: readonly Did[]): void };

function Friends({ chosen, nobody, onChange }: FriendsProps) {
  const t = useT();
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  const myIdentity = useApp((state) => state.myIdentity);
  const friends = useMemo(
    () => selectFriends({ contacts, blockedPeers, myIdentity }),
    [contacts, blockedPeers, myIdentity],
  );
  if (!friends.length) return <p className={styles.nobody}>{t(nobody)}</p>;
  return (
    <div className={styles.friends}>
      <LongList items={friends}>
        {(friend) => {
          const did = normalizeDid(friend.did);
          const isChosen = chosen.includes(did);
          return (
            <li key={did}>
              <ListRow
                avatar={<ContactAvatar contact={friend} size={36} />}
                title={contactDisplayName(friend)}
                right={isChosen ? <CircleCheck size={22} className={styles.check} /> : <Circle size={22} />}
                checked={isChosen}
                onPress={() => onChange(toggleDidInList(chosen, did))}
              />
            </li>
          );
        }}
      </LongList>
    </div>
  );
}
