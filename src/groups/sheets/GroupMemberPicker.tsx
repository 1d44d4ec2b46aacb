import { UsersRound } from 'lucide-react';
import { useState } from 'react';
import { useApp, useStore } from '../../foundation/app';
import { normalizeDid, toDidSet } from '../../foundation/did';
import { contactDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { Contact, Did } from '../../foundation/records';
import { openSheet } from '../../foundation/sheets';
import { selectFriends } from '../../messaging/contacts/selectFriends';
import { GROUP_NAME_LENGTH } from '../../protocol/groups/groupPayloads';
import { Button, EmptyState, TextField, useCloseLayer } from '../../ui';
import { Candidates, SEARCH_FROM } from './Candidates';
import styles from './GroupMemberPicker.module.css';
import { GroupSheet, useChange } from './GroupSheet';

const TEXTS = {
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
  mode: keyof typeof TEXTS;
  /** Who is there already. */
  excludeDids?: readonly Did[];
  /** Whom the group does not take back. Friends among them are named, or they would be looked for. */
  removedDids?: readonly Did[];
  /** `name` is empty when people are added. */
  onPick(name: string, dids: readonly Did[]): Promise<void>;
  onClose(): void;
};

function useFriends(): readonly Contact[] {
  const myIdentity = useApp((state) => state.myIdentity);
  const contacts = useApp((state) => state.contacts);
  const blockedPeers = useApp((state) => state.blockedPeers);
  return selectFriends({ contacts, blockedPeers, myIdentity });
}

/** Whom to take into a group, and for a new one what it is called. */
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
  const texts = TEXTS[mode];
  const given = mode === 'create' ? name.trim() : '';

  async function pick() {
    setBusy(true);
    await onPick(given, picked).finally(() => setBusy(false));
  }

  return (
    <GroupSheet
      title={t(texts.title)}
      tall={candidates.length > SEARCH_FROM}
      flush
      footer={
        candidates.length > 0 && (
          <PickButton mode={mode} isReady={picked.length > 0 && (mode === 'add' || given !== '')} onPress={pick} />
        )
      }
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
              maxLength={GROUP_NAME_LENGTH}
              disabled={isBusy}
              autoComplete="off"
            />
          )}
          <Candidates candidates={candidates} picked={picked} onChange={isBusy ? undefined : setPicked} />
        </>
      ) : (
        <Nobody text={stayOut || t(texts.nobody)} />
      )}
    </GroupSheet>
  );
}

/** The sheet closes once it worked; else name and picks are still there. */
function PickButton({ mode, isReady, onPress }: { mode: Props['mode']; isReady: boolean; onPress(): Promise<void> }) {
  const t = useT();
  const close = useCloseLayer();
  const { action, busy, failed } = TEXTS[mode];
  const [isBusy, change] = useChange(failed);
  return (
    <Button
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
