import { Check, RotateCw, UserPlus, X } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Haptics } from '../../device/haptics';
import { useApp, useServices, useStore } from '../../foundation/app';
import { didShortCode } from '../../foundation/did';
import { formatDisplayName } from '../../foundation/displayNames';
import { useT } from '../../foundation/LocaleProvider';
import type { FriendRequest } from '../../foundation/records';
import { openSheet, type Sheets } from '../../foundation/sheets';
import { awaitsAnswer } from '../../messaging/contacts/friendRequests';
import { stateOfRequest } from '../../messaging/wording/stateOfRequest';
import { Avatar, BottomSheet, Button, EmptyState, IconButton, ListRow, useCloseLayer } from '../../ui';
import styles from './FriendRequestsSheet.module.css';

const IGNORE_TAPS_AFTER_FRIEND_REQUESTS_CHANGE_MS = 500;

type Props = Sheets['friendRequests'] & { onClose(): void };

/** Shows the friend requests that the user has received and sent. */
export function FriendRequestsSheet({ onClose, ...about }: Props) {
  const t = useT();
  const requests = useApp((state) => state.friendReqs);
  // Show the newest request first. The sheet grows upwards, so the older requests stay where they are.
  const inbound = requests.filter(awaitsAnswer).toReversed();
  const outbound = requests.filter((request) => request.direction === 'out');
  const isEmpty = !inbound.length && !outbound.length;
  const [hadRequests, setHadRequests] = useState(about.hadRequests ?? false);
  if (!isEmpty && !hadRequests) setHadRequests(true);
  const rows = useRef<HTMLDivElement>(null);
  const shown = [...inbound, ...outbound].map(({ did }) => did).join();
  useLayoutEffect(() => {
    // Ignore taps for a moment after a friend request has appeared or disappeared, because the user meant the request that was in this
    // place before.
    if (shown) rows.current?.animate({ pointerEvents: ['none', 'none'] }, IGNORE_TAPS_AFTER_FRIEND_REQUESTS_CHANGE_MS);
  }, [shown]);
  return (
    <BottomSheet title={t('friends.title')} second={t('friends.hint')} flush onClose={onClose}>
      <div ref={rows}>
        {inbound.length > 0 && (
          <section>
            <h3 className={styles.title}>{t('friends.pending')}</h3>
            {inbound.map((request) => (
              <Inbound key={`in-${request.did}`} request={request} />
            ))}
          </section>
        )}
        {outbound.length > 0 && (
          <section>
            <h3 className={styles.title}>{t('friends.sent')}</h3>
            {outbound.map((request) => (
              <Outbound key={`out-${request.did}`} request={request} />
            ))}
          </section>
        )}
      </div>
      {isEmpty && (hadRequests ? <Settled /> : <Nobody />)}
    </BottomSheet>
  );
}

/** Closes the sheet when no friend request is left in it, neither a received nor a sent one. */
function Settled() {
  const close = useCloseLayer();
  useEffect(close, [close]);
  return null;
}

function Nobody() {
  const t = useT();
  const store = useStore();
  const close = useCloseLayer();
  return (
    <EmptyState icon={<UserPlus size={30} />} title={t('friends.empty')}>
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

/** The handle according to the directory, because anybody could claim one in a request. */
function useHandle({ did }: FriendRequest): string | null {
  const { quorIdService } = useServices();
  const [handle, setHandle] = useState(() => quorIdService.lookupQuorIdByDid(did));
  useEffect(() => {
    let isShown = true;
    void quorIdService.lookupQuorIdByDidRemote(did).then((entry) => entry && isShown && setHandle(entry.quorId));
    return () => {
      isShown = false;
    };
  }, [quorIdService, did]);
  return handle;
}

type RowProps = { request: FriendRequest; second: ReactNode; actions: ReactNode };

const RequestRow = ({ request: { did, name }, second, actions }: RowProps) => (
  <ListRow
    avatar={<Avatar name={formatDisplayName(name, did)} seed={did} size={44} />}
    title={formatDisplayName(name, did)}
    second={second}
    actions={actions}
  />
);

function Inbound({ request }: { request: FriendRequest }) {
  const t = useT();
  const { friendActions } = useServices();
  const close = useCloseLayer();
  const handle = useHandle(request);
  return (
    <RequestRow
      request={request}
      second={handle ? <span className={styles.handle}>@{handle}</span> : didShortCode(request.did)}
      actions={
        <>
          <Button
            small
            variant="primary"
            icon={<Check size={16} />}
            onClick={() => {
              Haptics.light();
              close();
              void friendActions.acceptFriend(request.did);
            }}
          >
            {t('friends.accept')}
          </Button>
          <Decline request={request} />
        </>
      }
    />
  );
}

function Outbound({ request }: { request: FriendRequest }) {
  const t = useT();
  const { friendActions } = useServices();
  const handle = useHandle(request);
  return (
    <RequestRow
      request={request}
      second={
        <span className={styles.waiting}>
          {(handle && !request.unsent ? `@${handle} • ` : '') + t(stateOfRequest(request))}
        </span>
      }
      actions={
        <>
          <IconButton
            label={t('friendSheets.resend')}
            onClick={() => {
              Haptics.light();
              void friendActions.sendFriendRequest(request.did, request.name);
            }}
          >
            <RotateCw size={20} />
          </IconButton>
          <Decline request={request} />
        </>
      }
    />
  );
}

function Decline({ request }: { request: FriendRequest }) {
  const t = useT();
  const { friendActions } = useServices();
  return (
    <IconButton
      label={t(request.direction === 'out' ? 'friends.withdraw' : 'friends.decline')}
      onClick={() => {
        Haptics.light();
        friendActions.declineFriend(request.did);
      }}
    >
      <X size={20} />
    </IconButton>
  );
}
