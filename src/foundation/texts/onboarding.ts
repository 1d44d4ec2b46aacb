import type { Rows } from './rows';

/** Texts of the introduction for new users. */
export const onboarding = {
  profileNickRequired: ['请输入昵称', 'Please enter a nickname'],
  profileAvatarPending: [
    '昵称已保存，连接服务器后会自动上传头像。',
    'Nickname saved. Your photo will upload once the server connection is ready.',
  ],
} satisfies Rows;
