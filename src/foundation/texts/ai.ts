import type { Rows } from './rows';

export const ai = {
  name: ['私人 AI 助手', 'Private AI Assistant'],
} satisfies Rows;
