import type { Rows } from './rows';

/** Texts of the notice in a group whose log at the gateway is not the one that this device has read. */
export const groupFork = {
  title: ['网关显示的群记录与之前不同', 'The gateway showed another history of this group'],
  missing: [
    '缺少你看到过的改动：{n} 项，正在恢复。',
    'Changes that you had seen were missing: {n}. Your app gives them back.',
  ],
  held: [
    '仅在你的设备上有效：{n} 项，其他人看到的群可能不同。',
    'Only on your device: {n}. Others may see the group differently.',
  ],
  lost: ['无法恢复：{n} 项。请检查群名称、公告和禁言。', 'Not restored: {n}. Check name, notice and mutes.'],
  strange: [
    '多出的改动：{n} 项。无权的人不能借此拉人或移出成员，但请检查群名称和公告。',
    'New changes in it: {n}. Nobody without a say puts others in or out by them, but check name and notice.',
  ],
} satisfies Rows;
