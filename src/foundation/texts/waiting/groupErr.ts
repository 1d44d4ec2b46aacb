import type { Rows } from '../rows';

/** What went wrong with the user's own profile and place. */
export const groupErr = {
  needNickname: ['请输入昵称', 'Please enter a nickname'],
  needOnlineAvatar: ['尚未连接，请联网后再更换头像', 'Not connected yet — reconnect before changing your avatar'],
} satisfies Rows;
