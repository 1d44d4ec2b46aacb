import type { Rows } from './rows';

/** Texts about safety numbers that are needed outside of the sheet for comparing them. */
export const safety = {
  title: ['安全码', 'Safety number'],
  resetFail: ['校准失败', 'Calibration failed'],
  e2eeActiveTitle: ['端到端加密已开启', 'End-to-end encryption is on'],
  e2eeActiveDesc: ['只有聊天中的人能读到这里的消息。', 'Only the people in this chat can read what is written here.'],
} satisfies Rows;
