import type { Rows } from '../rows';

/** The security settings of a group. */
export const groupSecurity = {
  title: ['群安全设置', 'Group security'],
  entryTitle: ['群安全设置', 'Group security'],
  entrySubtitle: ['密钥版本与防护选项', 'Key version and protection'],
  thresholdRecall: ['多人同意撤回', 'Recall by agreement'],
  thresholdRecallHint: ['撤回重要消息需要多位管理员同意', 'Recalling an important message takes several admins'],
  chaffPadding: ['流量伪装', 'Traffic padding'],
  chaffPaddingHint: [
    '混入无意义的数据，让旁人更难看出群里何时在聊天',
    'Adds meaningless data, so that it is harder to see when the group is chatting',
  ],
  saved: ['安全设置已更新', 'Security settings updated'],
  save: ['保存设置', 'Save settings'],
  epoch: ['密钥版本', 'Key version'],
  epochNumber: ['第 #{n} 版', '#{n}'],
  badge: ['端到端私密保护', 'End-to-end protected'],
} satisfies Rows;
