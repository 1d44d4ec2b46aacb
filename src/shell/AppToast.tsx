import { useApp, useStore } from '../foundation/app';
import { displayNickname } from '../foundation/displayNames';
import { useT } from '../foundation/LocaleProvider';
import { awaitsAnswer } from '../messaging/contacts/friendRequests';
import { Toast } from '../ui';

/** What just happened. That somebody wants to be a friend can be answered right there. */
export function AppToast() {
  const t = useT();
  const store = useStore();
  const text = useApp((state) => state.appToast);
  const isRequest = useApp(
    (state) =>
      text !== null &&
      state.friendReqs.some(
        (request) =>
          awaitsAnswer(request) && text === t('toast.friendIncoming', { name: displayNickname(request.name) }),
      ),
  );
  const answer = {
    label: t('toast.friendActionView'),
    onPress() {
      store.set('showFriendReqs', true);
      store.set('appToast', null);
    },
  };
  return <Toast text={text} action={isRequest ? answer : undefined} />;
}
