import type { Rows } from '../../../foundation/texts/rows';

/** Texts of the dialog that simulates syncing and pairing devices. */
export const companionTexts = {
  demoNote: [
    '演示：同步和配对只在本设备上模拟，不会向其他设备发送任何内容。请勿据此清空旧手机。',
    'Demonstration: syncing and pairing are only played through on this device. Nothing reaches another one, so do not wipe an old phone because of it.',
  ],
  demo: ['演示', 'Demo'],
  title: ['多端登录与数据同步', 'Sync across your devices'],
  subtitle: ['多设备数据协同 · 端到端私密安全同步', 'Your devices in step · private, end to end'],
  tabSync: ['聊天记录与状态同步', 'Chat history and state'],
  tabPair: ['配对新设备 (电脑/平板)', 'Pair a new device (computer/tablet)'],
  done: ['完成', 'Done'],

  range: ['同步消息时间范围', 'Messages to sync'],
  days: ['最近 {n} 天', 'Last {n} days'],
  progress: ['同步进度', 'Progress'],
  progressCount: ['{synced} / {total} 条 ({percent}%)', '{synced} / {total} messages ({percent}%)'],
  syncing: ['正在同步聊天记录...', 'Syncing chat history…'],
  syncAgain: ['重新同步', 'Sync again'],
  startSync: ['开始同步聊天记录', 'Start syncing chat history'],

  groups: ['群聊信息多端同步', 'Groups on all devices'],
  groupsText: ['同步群成员名单、群公告与最新加密安全通道', 'Members, notices and the latest encrypted channel'],
  groupsAction: ['立即同步', 'Sync now'],
  groupsDone: ['已同步 {n} 个群聊信息与最新安全通道', 'Synced {n} groups and their latest secure channels'],
  groupsNobody: ['暂无已配对的新设备', 'No new device is paired yet'],
  groupsFailed: ['群聊信息同步失败', 'Groups could not be synced'],

  state: ['已读与草稿多端同步', 'Read state and drafts on all devices'],
  stateText: [
    '电脑手机已读状态、会话置顶与未发草稿无缝对齐',
    'What was read, pinned chats and unsent drafts stay aligned',
  ],
  stateAction: ['同步已读', 'Sync read state'],
  stateDone: ['已同步 {n} 项已读与会话状态', 'Synced {n} read marks and chat states'],

  contacts: ['通讯录备注与标签同步', 'Contact remarks and tags'],
  contactsText: ['朋友备注名、分组标签与黑名单多设备同步', 'Your names for friends, tags and the blocklist'],
  contactsAction: ['同步通讯录', 'Sync contacts'],
  contactsDone: ['已同步 {n} 位联系人备注与标签', 'Synced remarks and tags of {n} contacts'],
  contactsFailed: ['通讯录同步失败', 'Contacts could not be synced'],

  nearby: ['同 Wi-Fi 面对面极速直连', 'Direct connection on the same Wi-Fi'],
  nearbyText: ['连接同一无线网络时免公网流量快速同步', 'Sync quickly without using mobile data'],
  nearbyAction: ['局域网加速', 'Use local network'],
  nearbyFound: ['局域网发现 {n} 台协同设备', 'Found {n} companion devices nearby'],
  nearbyLooking: ['正在扫描同 Wi-Fi 下的设备...', 'Looking for devices on the same Wi-Fi…'],

  role: ['这台设备', 'This device'],
  roleHost: ['当前手机 (生成配对)', 'This phone (create invite)'],
  roleJoin: ['电脑/新设备 (加入配对)', 'Computer or new device (join)'],
  hostLabel: ['安全直连配对', 'Secure direct pairing'],
  createInvite: ['生成配对邀请', 'Create pairing invite'],
  inviteText: ['配对邀请码', 'Pairing invite'],
  joinLabel: ['输入或粘贴手机端配对邀请码', 'Enter or paste the invite from the phone'],
  join: ['加入', 'Join'],
  invalidInvite: ['无效的配对邀请码，请检查链接格式', 'Invalid pairing invite. Please check the link.'],
  expiredInvite: ['配对邀请码已过期，请重新生成', 'This pairing invite has expired. Please create a new one.'],

  compare: ['核对 6 位专属配对安全码', 'Compare the 6-digit pairing code'],
  connectedTo: ['已与新设备 [{name}] 建立私密直连通道', 'Private direct channel to the new device [{name}]'],
  compareText: [
    '请确认两台设备屏幕上的 6 位安全码完全一致：',
    'Make sure that both screens show exactly the same 6 digits:',
  ],
  same: ['安全码一致，确认配对', 'Codes match, confirm'],
  different: ['不一致，取消', 'Different, cancel'],
  waiting: ['等待另一台设备确认…', 'Waiting for the other device…'],

  paired: ['已配对协同设备 ({n})', 'Paired companion devices ({n})'],
  removed: ['已移除记录: {n}', 'Removed: {n}'],
  remove: ['移除此设备', 'Remove this device'],
} satisfies Rows;
