import { Check, Copy, Link2Off, Share2 } from 'lucide-react';
import { Haptics } from '../../device/haptics';
import { isNativeShell } from '../../device/nativeBridge';
import { shareLink } from '../../device/shareLink';
import { useServices } from '../../foundation/app';
import { sharedNow } from '../../foundation/clock';
import { useT } from '../../foundation/LocaleProvider';
import type { GroupId } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { momentLabel } from '../../messaging/wording/timeLabels';
import { canManageInviteLink } from '../../protocol/groups/roles';
import { Button, ContactAvatar, QrImage, useCopy } from '../../ui';
import styles from './GroupLinkSheet.module.css';
import { GroupSheet, useChange } from './GroupSheet';
import { useCloseWhen } from './useCloseWhen';
import { type OpenGroup, useGroupInfo } from './useGroupInfo';

const SHOW_COPIED_LABEL_FOR_MS = 2_000;
const DAY_MS = 86_400_000;

const LINK_VALIDITY_CHOICES: readonly [key: TextKey, ms: number][] = [
  ['group.valid1d', DAY_MS],
  ['group.valid7d', 7 * DAY_MS],
  ['group.validForever', 0],
];

/** Shows the invite link of a group as a QR code, with buttons to copy and to share it. */
export function GroupLinkSheet({ groupId, onClose }: { groupId: GroupId; onClose(): void }) {
  const t = useT();
  const info = useGroupInfo(groupId);
  useCloseWhen(info?.status !== 'open', onClose);
  if (info?.status !== 'open') return null;
  return (
    <GroupSheet title={t('group.qrTitle')} onClose={onClose}>
      <div className={styles.content}>
        <div className={styles.group}>
          <ContactAvatar contact={info.contact} size={44} />
          <span>
            <strong>{info.name}</strong>
            <small>{t('group.memberCount', { n: info.members.length })}</small>
          </span>
        </div>
        <Invitation info={info} />
        {canManageInviteLink(info.role) && <Validity info={info} />}
      </div>
    </GroupSheet>
  );
}

function Invitation({ info: { group, name } }: { info: OpenGroup }) {
  const t = useT();
  const { groupActions, toast } = useServices();
  const [isCopied, copy] = useCopy(SHOW_COPIED_LABEL_FOR_MS);
  const url = groupActions.inviteUrl(group);
  if (!url)
    return (
      <p className={styles.none}>
        <Link2Off size={20} aria-hidden="true" />
        {t(linkState(group) ?? 'group.linkUnknown')}
      </p>
    );
  return (
    <>
      <QrImage value={url} label={t('group.qrTitle')} size={200} />
      <code className={styles.id}>{group.id}</code>
      <div className={styles.buttons}>
        <Button variant="primary" icon={isCopied ? <Check size={18} /> : <Copy size={18} />} onClick={() => copy(url)}>
          {t(isCopied ? 'common.copied' : 'group.copyInviteLink')}
        </Button>
        {('share' in navigator || isNativeShell()) && (
          <Button
            icon={<Share2 size={18} />}
            onClick={() => {
              Haptics.light();
              shareLink({ title: name, text: t('group.shareText', { name }), url }).then(
                (how) => how === 'copied' && toast(t('addFriend.linkCopied')),
                () => toast(t('ui.copyFail')),
              );
            }}
          >
            {t('addFriend.systemShare')}
          </Button>
        )}
      </div>
    </>
  );
}

/** The reason why the invite link does not work; undefined if it works. */
function linkState({ link }: OpenGroup['group']): 'group.linkRevoked' | 'groupErr.linkExpired' | undefined {
  if (!link) return 'group.linkRevoked';
  return link.expiresAt && link.expiresAt <= sharedNow() ? 'groupErr.linkExpired' : undefined;
}

/** Shows how long the invite link is valid, and buttons that create a new link with another validity, which replaces the old one. */
function Validity({ info: { group, groupId } }: { info: OpenGroup }) {
  const t = useT();
  const { groupActions, groupLogs } = useServices();
  const [isBusy, change] = useChange('groupErr.notAdmin');
  const isTaken = groupLogs.logged(groupId)?.link?.hash === group.link?.hash;
  const state = isTaken ? linkState(group) : 'groupSys.waits';
  return (
    <section className={styles.panel}>
      <h3>
        {t('group.inviteLink')}
        {state && ` (${t(state)})`}
      </h3>
      {group.link && !state && (
        <p>
          {group.link.expiresAt > 0 && `${t('group.linkUntil', { time: momentLabel(group.link.expiresAt) })} `}
          {t('group.linkReplaced')}
        </p>
      )}
      <div className={styles.buttons}>
        {LINK_VALIDITY_CHOICES.map(([key, ms]) => (
          <Button
            key={key}
            small
            disabled={isBusy}
            onClick={() => void change(() => groupActions.handleCreateGroupInviteLink(groupId, ms && sharedNow() + ms))}
          >
            {t(key)}
          </Button>
        ))}
        {group.link && (
          <Button
            small
            className={styles.revoke}
            disabled={isBusy}
            onClick={() => void change(() => groupActions.handleRevokeGroupInviteLink(groupId), 'warning')}
          >
            {t('group.revokeInviteLink')}
          </Button>
        )}
      </div>
    </section>
  );
}
