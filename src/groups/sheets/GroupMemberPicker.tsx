import { UsersRound } from 'lucide-react';
import { type KeyboardEvent, type Ref, useRef, useState } from 'react';
import { useApp, useStore } from '../../foundation/app';
import { normalizeDid, toDidSet } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { selectFriends } from '../../messaging/contacts/selectFriends';
import { MAX_GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import { Button, EmptyState, isEnter, TextField, useCloseLayer } from '../../ui';
import { Candidates, MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD } from './Candidates';
import styles from './GroupMemberPicker.module.css';
import { GroupSheet, useChange } from './GroupSheet';

const TRANSLATION_KEYS_FOR_CREATING_GROUP_OR_ADDING_MEMBERS = {
  create: {
    title: 'group.createTitle',
    intro: 'group.createIntro',
    nobody: 'group.noCandidatesCreate',
    action: 'group.createCta',
    busy: 'group.creating',
    failed: 'group.createFail',
  },
  add: {
    title: 'group.addTitle',
    intro: 'group.addIntro',
    nobody: 'group.noCandidatesAdd',
    action: 'group.addCta',
    busy: 'group.adding',
    failed: 'group.addFail',
  },
} as const;

type Props = {
  mode: keyof typeof TRANSLATION_KEYS_FOR_CREATING_GROUP_OR_ADDING_MEMBERS;
  /** The present members of the group. They are left out of the list from which the user picks people. */
  excludeDids?: readonly Did[];
  /**
   * People who were removed from the group and cannot be added again. The sheet names the friends among them, because the user might search
   * for them.
   */
  removedDids?: readonly Did[];
  /** Called with the name of the new group and the picked people. The name is empty if people are added to an existing group. */
  onPick(name: string, dids: readonly Did[]): Promise<void>;
  onClose(): void;
};

function useFriends(): readonly Contact[] {
  const myIdentity = useApp((state) => state.myIdentity);
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  return selectFriends({ contacts, blockedPeers, myIdentity });
}

/** Lets the user pick friends for a new or an existing group. Also asks for the name of a new group. */
export function GroupMemberPicker({ mode, excludeDids = [], removedDids = [], onPick, onClose }: Props) {
  const t = useT();
  const friends = useFriends();
  const [there, out] = [toDidSet(excludeDids), toDidSet(removedDids)];
  const candidates = friends.filter(({ did }) => !there.has(normalizeDid(did)) && !out.has(normalizeDid(did)));
  const removed = friends.filter(({ did }) => out.has(normalizeDid(did)));
  const stayOut = removed.length > 0 && t('group.stayOut', { names: removed.map(contactDisplayName).join(', ') });
  const [name, setName] = useState('');
  const [picked, setPicked] = useState<readonly Did[]>([]);
  const [isBusy, setBusy] = useState(false);
  const texts = TRANSLATION_KEYS_FOR_CREATING_GROUP_OR_ADDING_MEMBERS[mode];
  const given = mode === 'create' ? name.trim() : '';
  const isReady = picked.length > 0 && (mode === 'add' || given !== '');
  const people = useRef<HTMLDivElement>(null);
  const pickButton = useRef<HTMLButtonElement>(null);

  /** The Enter key in the name field creates the group, or moves the focus to the list of people if nobody is picked yet. */
  function goOn(event: KeyboardEvent) {
    if (!isEnter(event)) return;
    // Cancel the key press. Otherwise it would also activate the button that now gets the focus.
    event.preventDefault();
    if (isReady) pickButton.current?.click();
    else if (!picked.length) people.current?.querySelector<HTMLElement>('input, button')?.focus();
  }

  async function pick() {
    setBusy(true);
    await onPick(given, picked).finally(() => setBusy(false));
  }

  return (
    <GroupSheet
      title={t(texts.title)}
      tall={candidates.length > MAX_PEOPLE_LISTED_WITHOUT_SEARCH_FIELD}
      flush
      footer={candidates.length > 0 && <PickButton ref={pickButton} mode={mode} isReady={isReady} onPress={pick} />}
      onClose={onClose}
    >
      {candidates.length > 0 ? (
        <>
          <p className={styles.intro}>{t(texts.intro)}</p>
          {stayOut && <p className={styles.intro}>{stayOut}</p>}
          {mode === 'create' && (
            <TextField
              className={styles.field}
              label={t('group.nameLabel')}
              placeholder={t('group.namePh')}
              value={name}
              onChange={setName}
              onKeyDown={goOn}
              autoFocus
              enterKeyHint={isReady ? 'done' : 'next'}
              maxLength={MAX_GROUP_NAME_LENGTH}
              readOnly={isBusy}
              autoComplete="off"
            />
          )}
          <div ref={people}>
            <Candidates candidates={candidates} picked={picked} onChange={isBusy ? undefined : setPicked} />
          </div>
        </>
      ) : (
        <Nobody text={stayOut || t(texts.nobody)} />
      )}
    </GroupSheet>
  );
}

type PickButtonProps = {
  ref: Ref<HTMLButtonElement>;
  mode: Props['mode'];
  isReady: boolean;
  onPress(): Promise<void>;
};

/** Closes the sheet if the group was created or changed. After an error, the name and the picked people are still there. */
function PickButton({ ref, mode, isReady, onPress }: PickButtonProps) {
  const t = useT();
  const close = useCloseLayer();
  const { action, busy, failed } = TRANSLATION_KEYS_FOR_CREATING_GROUP_OR_ADDING_MEMBERS[mode];
  const [isBusy, change] = useChange(failed);
  return (
    <Button
      ref={ref}
      variant="primary"
      disabled={!isReady}
      busy={isBusy && t(busy)}
      onClick={() => void change(onPress).then((isDone) => isDone && close())}
    >
      {t(action)}
    </Button>
  );
}

function Nobody({ text }: { text: string }) {
  const t = useT();
  const store = useStore();
  const close = useCloseLayer();
  return (
    <EmptyState icon={<UsersRound size={28} />} title={text}>
      <Button
        variant="primary"
        onClick={() => {
          close();
          openSheet(store, 'addFriend', {});
        }}
      >
        {t('chats.addFriendCta')}
      </Button>
    </EmptyState>
  );
}
