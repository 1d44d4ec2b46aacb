import type { Rows } from './rows';

/** The notice in a group of which the gateway has shown another history. */
export const groupFork = {
  title: ['网关显示的群记录与之前不同', 'The gateway showed another history of this group'],
  missing: [
    '其中缺少你已经看到过的改动：{n} 项。它们在这里仍然有效，并会重新交给网关。',
    'Changes that you had seen already were missing: {n}. They still count here, and the gateway gets them again.',
  ],
  strange: [
    '其中多出了之前没有的改动：{n} 项。已被移出的人之后所做的改动一律无效。',
    'Changes that had not been there before: {n}. Whatever somebody does after they were removed counts for nothing.',
  ],
} satisfies Rows;
