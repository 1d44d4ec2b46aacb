import type { Rows } from '../rows';

/** What the assistant reports while it thinks. */
export const aiAgent = {
  step1: ['正在理解你的问题', 'Reading your question'],
  step2Search: ['正在查找相关内容', 'Looking for what is known about it'],
  step3Search: ['正在整理回答', 'Putting the answer together'],
  feedFeeMemo: ['AI 助手服务费', 'Assistant fee'],
} satisfies Rows;
