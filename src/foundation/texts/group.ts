import type { Rows } from './rows';

/** Texts for creating a group, its information and its administration. */
export const group = {
  noticeTitle: ['群公告', 'Announcement'],
  mentionAll: ['所有人', 'All members'],
  mentionList: ['选择要 @ 的人', 'Mention members'],
  mentionAllDesc: ['提醒群里的每个人', 'Notify everyone in the group'],
  muteAllActive: ['全员禁言中', 'All members are muted'],
  muteAllActivePlaceholder: ['禁言中，暂时不能发言', 'You cannot send messages right now'],
  muteAllActiveToast: ['全员禁言中，只有群主可以发言', 'Group is muted — only group owner can send messages'],
  muteAllOwnerHint: ['（全员禁言中）', '(all members are muted)'],
} satisfies Rows;
