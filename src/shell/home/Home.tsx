import { useState } from 'react';
import { useApp, useServices, useStore } from '../../foundation/app';
import { useT } from '../../foundation/LocaleProvider';
import { displayNameForDid } from '../../messaging/contactList';
import { MessageList } from '../../thread/MessageList';
import { Button, ListRow, PageHeader, TextField } from '../../ui';

/** The signed-in app. */
export function Home() {
  const t = useT();
  const store = useStore();
  const { threads, friendActions, messageSender } = useServices();
  const contacts = useApp((state) => state.contacts);
  const requests = useApp((state) => state.friendReqs);
  const composer = useApp((state) => state.composer);
  const isInThread = useApp((state) => state.inThread);
  const did = useApp((state) => state.activeContactDid);
  const status = useApp((state) => state.gatewayStatus);
  const [who, setWho] = useState('');

  if (isInThread)
    return (
      <>
        <PageHeader title={displayNameForDid(contacts, did)} onBack={threads.exitThreadView} />
        <MessageList
          did={did}
          selectedMsgIds={null}
          onToggleSelect={() => {}}
          onMentionPeer={() => {}}
          onReEdit={() => {}}
        />
        <form
          onSubmit={(event) => {
            event.preventDefault();
            void messageSender.handleSend();
          }}
        >
          <TextField
            label={t('thread.composerShort')}
            value={composer.text}
            onChange={(text) => store.set('composer', (old) => ({ ...old, text }))}
          />
        </form>
      </>
    );
  return (
    <>
      <PageHeader title={`${t('tabs.chats')} ${status}`} />
      {contacts.map((contact) => (
        <ListRow
          key={contact.did}
          title={displayNameForDid(contacts, contact.did)}
          onPress={() => threads.openThread(contact.did)}
        />
      ))}
      {requests
        .filter((request) => request.direction === 'in')
        .map((request) => (
          <Button key={request.did} onClick={() => void friendActions.acceptFriend(request.did)}>
            {t('friends.accept')} {request.name}
          </Button>
        ))}
      <TextField label="QuorId" value={who} onChange={setWho} />
      <Button onClick={() => void friendActions.sendFriendRequest(who)}>{t('common.confirm')}</Button>
    </>
  );
}
