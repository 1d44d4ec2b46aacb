import type { Rows } from './rows';

/** Texts of the tab bar. */
export const tabs = {
  chats: ['聊天', 'Chats'],
  contacts: ['通讯录', 'Contacts'],
  discover: ['发现', 'Discover'],
  profile: ['我', 'Me'],
} satisfies Rows;
