import type { Rows } from './rows';

/** Texts for creating and reading a broadcast channel. */
export const channel = {
  createTitle: ['创建广播频道', 'Create Broadcast Channel'],
  onlyHere: [
    '目前频道只保存在此设备上，其他人还无法搜索或订阅。',
    'For now a channel stays on this device: nobody else can find it or subscribe.',
  ],
  icon: ['图标', 'Icon'],
  name: ['名称', 'Name'],
  namePlaceholder: ['例如：Halvex 全球广播', 'e.g. Halvex Global Broadcast'],
  desc: ['简介', 'Description'],
  descPlaceholder: ['介绍一下这个频道…', 'Describe this channel…'],
  type: ['隐私', 'Privacy'],
  public: ['公开频道', 'Public Channel'],
  publicHint: ['任何人都可以搜索和订阅', 'Anyone can search and subscribe'],
  private: ['私密频道', 'Private Channel'],
  privateHint: ['仅限邀请链接加入', 'Join by invitation link only'],
  subscribers: ['📢 广播频道 · {n} 位订阅者', '📢 Broadcast channel · subscribers: {n}'],
  readOnly: [
    '📢 只读广播频道，仅频道创建者与管理员可发布内容',
    '📢 Only the creator and admins can post in this channel',
  ],
} satisfies Rows;
