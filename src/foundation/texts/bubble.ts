import type { Rows } from './rows';

/** Labels and buttons in a message's bubble, such as "Open in maps". */
export const bubble = {
  openLink: ['打开链接', 'Open link'],
  forwardFrom: ['转发自 {name}', 'Forwarded from {name}'],
  toldBy: ['由 {name} 转述', 'As told by {name}'],
  toldBySelf: ['由你转述', 'As told by you'],
  locationShare: ['位置', 'Location'],
  openMaps: ['在地图中打开', 'Open in maps'],
  alreadyContact: ['已是联系人', 'Already a contact'],
  addContact: ['添加好友', 'Add friend'],
} satisfies Rows;
