import type { Rows } from './rows';

/** Texts of the Discover tab. */
export const discover = {
  title: ['发现', 'Discover'],
  securityBadge: ['全方位安全守护', 'All-around secure protection'],
  moments: ['朋友圈', 'Moments'],
  momentsDesc: [
    '端到端加密 · 图片、点赞、评论与隐私设置',
    'End-to-end encrypted · Photos, likes, comments & privacy controls',
  ],
} satisfies Rows;
