import type { Rows } from './rows';

export const ai = {
  name: ['私人 AI 助手', 'Private AI Assistant'],
  readByAll: ['所有成员都能看到问题和回答', 'All members read question and answer'],
} satisfies Rows;
