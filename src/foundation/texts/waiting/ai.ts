import type { Rows } from '../rows';

/** The assistant's conversation. */
export const ai = {
  name: ['私人 AI 助手', 'Private AI Assistant'],
  welcome: [
    '你好！我是你的私人 AI 助手，有什么想问的，直接告诉我就好。',
    'Hello! I am your private AI assistant. Just tell me what you would like to know.',
  ],
  broadcastTime: ['刚刚', 'Just now'],
} satisfies Rows;
