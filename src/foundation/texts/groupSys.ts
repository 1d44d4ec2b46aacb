import type { Rows } from './rows';

/** What happened in a group or conversation, as lines between the messages. */
export const groupSys = {
  defaultName: ['群聊', 'Group'],
  someone: ['有人', 'Someone'],
  system: ['系统', 'System'],
  peerOfflineQueued: ['{name} 不在线，上线后会收到消息', '{name} is offline and will get your message later'],
  decryptFail: ['这条消息无法解密：{detail}', 'Could not decrypt this message: {detail}'],
  decryptNeedRebuild: ['加密密钥需要重新同步', 'the encryption keys need to sync again'],
  groupDecryptFail: ['这条群消息无法解密：{detail}', 'Could not decrypt this group message: {detail}'],
  groupDecryptHint: ['{text}。点“同步群密钥”再试一次', '{text}. Tap “Sync group key” to try again'],
  legacyPlain: ['未加密的旧消息', 'Older unencrypted message'],
  userFallback: ['用户 {code}', 'User {code}'],
} satisfies Rows;
