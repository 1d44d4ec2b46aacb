import type { Rows } from './rows';

/** The notice in a group of which the gateway has shown another history. */
export const groupFork = {
  title: ['网关显示的群记录与之前不同', 'The gateway showed another history of this group'],
  missing: [
    '其中缺少你已经看到过的改动：{n} 项。你的应用会重新交给网关。',
    'Changes that you had seen already were missing: {n}. Your app gives them back to the gateway.',
  ],
  held: [
    '其中 {n} 项网关尚未接受：它们在你的设备上有效，其他人看到的群可能不同。',
    'Of these the gateway has not taken {n}: they count on your device, and others may see the group differently.',
  ],
  lost: [
    '其中 {n} 项无法恢复。请检查群名称、公告和禁言是否正确。',
    'Of these {n} could not be restored. Look whether name, notice and mutes are right.',
  ],
  strange: [
    '其中多出了之前没有的改动：{n} 项。已经无权的人不能借此拉人进群或把人移出，但群名称和公告可能被他们改过。',
    'Changes that had not been there before: {n}. Nobody is in or out by those of people who had no say any more, but name and notice may be theirs.',
  ],
} satisfies Rows;
