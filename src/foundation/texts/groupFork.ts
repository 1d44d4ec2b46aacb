import type { Rows } from './rows';

/** The notice in a group whose devices disagree about its security. */
export const groupFork = {
  title: ['群聊安全校准与防护中', 'Checking the security of this group'],
  body: [
    '检测到群多设备安全状态正在同步中。为确保每位成员的消息绝不被窃听或篡改，系统正在后台自动对齐加密通道，请稍候…',
    'The devices in this group are bringing their encryption into line, so that nobody can read or change a message. One moment, please…',
  ],
  showDetails: ['技术诊断信息', 'Technical details'],
  hideDetails: ['收起底层诊断信息', 'Hide technical details'],
} satisfies Rows;
