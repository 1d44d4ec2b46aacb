import { beforeEach, expect, test } from 'vitest';
import { ErrorForUser } from '../foundation/ErrorForUser';
import { setLocale, translate } from '../foundation/translate';
import { messagingStore } from '../messaging/testing/fixtures';
import { handleCompleteProfile } from './handleCompleteProfile';

beforeEach(() => setLocale('en'));

const PROFILE_PHOTO_FILE = new File(['…'], 'me.jpg', { type: 'image/jpeg' });

async function complete(
  nickname: string,
  { photo = undefined as File | undefined, canRead = true, isOnline = true } = {},
) {
  const events: string[] = [];
  const store = messagingStore({ gatewayStatus: isOnline ? 'ok' : 'wait' });
  const services = {
    session: { gateway: { isReady: () => isOnline }, crypto: { setNickname: async () => {} } },
    profileStore: { load: () => ({}), choose: ({ nickname }: { nickname: string }) => events.push(nickname) },
    accountVault: { rename() {} },
    quorIdService: { lookupQuorIdByDid: () => 'ada', registerQuorId() {}, publishToGateway() {} },
    peerSignals: { broadcastProfile() {} },
    profilePhoto: {
      async choose() {
        if (!canRead) throw new ErrorForUser('mediaErr.photoProcess');
        events.push('photo');
      },
    },
    toast: (text: string) => events.push(text),
  };
  await handleCompleteProfile({ store, services } as never, nickname, photo).catch((error) =>
    events.push(error.message),
  );
  return events;
}

test("a new user's nickname is saved even if the photo fails, and an error says what is wrong", async () => {
  expect(await complete(' Ada ')).toEqual(['Ada']);
  expect(await complete('Ada', { photo: PROFILE_PHOTO_FILE })).toEqual(['Ada', 'photo']);
  expect(await complete('Ada', { photo: PROFILE_PHOTO_FILE, isOnline: false })).toEqual([
    'Ada',
    'photo',
    expect.stringContaining('will upload'),
  ]);
  expect(await complete(' ', { photo: PROFILE_PHOTO_FILE })).toEqual(['Please enter a nickname']);
  expect(await complete('Ada', { photo: PROFILE_PHOTO_FILE, canRead: false })).toEqual([
    'Ada',
    translate('mediaErr.photoProcess'),
  ]);
});
