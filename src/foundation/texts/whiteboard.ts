import type { Rows } from './rows';

/** The shared whiteboard of a call. */
export const whiteboard = {
  collabBtn: ['白板', 'Whiteboard'],
  sentToast: ['白板快照已发送到聊天', 'Whiteboard snapshot sent to chat'],
} satisfies Rows;
