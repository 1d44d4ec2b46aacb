import type { Rows } from '../foundation/texts/rows';

/** Texts of the storage panel. */
export const storageTexts = {
  intro: [
    '清理只会删除可以重新下载的媒体，聊天记录和密钥会保留。',
    'Cleaning removes only media that can be downloaded again. Chats and keys stay.',
  ],
  used: ['已用 {used} / {quota}（{pct}%）', '{used} of {quota} used ({pct}%)'],
  mediaCache: ['媒体缓存：{n} 项，{bytes}', 'Media cache: {n} {n|item|items}, {bytes}'],
  critical: [
    '空间几乎已满，新消息可能无法保存，请立即清理。',
    'Almost full — new messages may not be saved. Clean up now.',
  ],
  warn: ['空间不足，建议清理媒体缓存。', 'Running low — clear the media cache.'],
  warn60: ['已用超过 60%，可以清理媒体缓存。', 'Over 60% used. You can clear the media cache.'],
  autoCleaned: ['已自动清理 {n} 项，释放 {bytes}', 'Cleaned up {n} {n|item|items} automatically and freed {bytes}'],
  cleaned: ['已清理 {n} 项，释放 {bytes}', 'Removed {n} {n|item|items} and freed {bytes}'],
  failed: ['清理没有成功，请稍后再试', 'That did not work. Try again later'],
  refused: [
    '浏览器没有同意。经常使用或安装应用后可以再试',
    'The browser said no. Try again once you use the app more, or have installed it',
  ],
  nothing: ['没有可清理的内容', 'Nothing to clean up'],
  left: [
    '{n} 项（{bytes}）没有删除：它们是你自己发送的，或者网关没有确认还能重新下载。',
    '{n} {n|item|items} ({bytes}) stayed: sent by you, or perhaps no longer available from the gateway.',
  ],
  more: ['也删除这 {n} 项', 'Delete {n} more'],
  moreTitle: ['删除这 {n} 项（{bytes}）？', 'Delete {n} more {n|item|items} ({bytes})?'],
  moreText: [
    '可能没有别的副本了：删除后，你也许再也看不到这些照片和文件。',
    'There may be no other copy: you might never see these photos and files again.',
  ],
  persisted: ['浏览器不会自动清理这些数据', 'The browser will not clear this data by itself'],
  notPersisted: ['空间不足时，浏览器可能清理这些数据', 'The browser may clear this data when space runs low'],
  cleaning: ['正在清理…', 'Cleaning…'],
  clearCache: ['清理缓存', 'Clear cache'],
  cleanOld: ['只清理较早的媒体（{bytes}）', 'Remove only the oldest media ({bytes})'],
} satisfies Rows;

/** Texts for choosing another gateway, and for returning to the official one. */
export const privateGatewayTexts = {
  title: ['私有化网关 / 联邦节点', 'Private gateway'],
  private: ['私有节点', 'Private node'],
  official: ['官方默认', 'Default'],
  current: ['当前连接：', 'Connected to:'],
  intro: [
    '输入你自己的 Brannock 网关的域名，例如 https://gateway.example.com。无需安装新的应用。网关之间不传递消息，所以你的好友也需要使用同一个网关；发到当前网关的消息会留在那里，等你回来。',
    'Enter the address of your own Brannock gateway, such as https://gateway.example.com. You need no other app. Gateways pass no messages to one another, so your friends need the same one. What they send to the present gateway waits there until you return.',
  ],
  address: ['网关地址', 'Gateway address'],
  probe: ['检测连通性', 'Test connection'],
  probing: ['检测中...', 'Testing…'],
  save: ['保存并切换节点', 'Save and switch'],
  restore: ['恢复官方默认', 'Restore default'],
  healthy: ['节点健康 · 延迟 {ms}ms', 'Healthy · {ms} ms'],
  id: ['网关标识：{id}', 'Gateway ID: {id}'],
  federation: ['联邦互通：{state} · TURN：{turn}', 'Federation: {state} · TURN: {turn}'],
  federated: ['已启用 ({n} 个对等节点)', 'on ({n} {n|peer|peers})'],
  single: ['单节点模式', 'single node'],
  turn: ['已配置', 'set up'],
  stunOnly: ['仅 STUN', 'STUN only'],
  probeFailed: ['检测失败：{why}', 'Check failed: {why}'],
  connectFailed: ['连接失败：{why}', 'Could not connect: {why}'],
  checkAddress: ['请检查地址与 HTTPS 证书', 'Check the address and its HTTPS certificate'],
  saved: ['私有网关已保存，正在重连切换...', 'Gateway saved. Reconnecting…'],
  restored: ['已恢复默认官方节点，正在重新连接...', 'Default restored. Reconnecting…'],
  waitingTitle: ['现在切换网关？', 'Switch the gateway now?'],
  waitingText: [
    '还没有发出：{list}。这些会发往新的网关，好友若不在那里就收不到。',
    'Not sent yet: {list}. That would go to the other gateway, where your friends may never see it.',
  ],
  switch: ['仍然切换', 'Switch anyway'],
} satisfies Rows;

/** Text of the settings row that opens the diagnostics. */
export const diagTexts = {
  title: ['网络与通道状态', 'Network and channel status'],
} satisfies Rows;

/** Texts of the diagnostics: speed measurements and errors. */
export const diagnosticsTexts = {
  vitalsSection: ['页面性能', 'Page performance'],
  copyReport: ['复制诊断报告', 'Copy diagnostics report'],
  rating_good: ['良好', 'Good'],
  rating_needs_improvement: ['需优化', 'Needs Improvement'],
  rating_poor: ['较差', 'Poor'],
  copied: ['诊断报告已复制', 'Diagnostics report copied'],
  title: ['诊断信息', 'Diagnostics'],
  vitalsMeasuring: ['正在测量…', 'Measuring…'],
  envSection: ['运行环境', 'Environment'],
  cpuCores: ['处理器', 'Processor'],
  netType: ['网络类型', 'Network type'],
  viewport: ['屏幕尺寸', 'Screen size'],
  pwaMode: ['运行方式', 'Running as'],
  pwaStandalone: ['已安装的应用', 'Installed app'],
  pwaBrowser: ['浏览器', 'Browser'],
  eventsSection: ['最近事件', 'Recent events'],
  noLogs: ['还没有记录', 'Nothing recorded yet'],
  cores: ['{n} 核', '{n} Cores'],
  failed: ['无法显示诊断信息。报告仍可复制。', 'This cannot be shown. The report can still be copied.'],
} satisfies Rows;

/** Texts of the log of security events on this device. */
export const auditTexts = {
  title: ['安全活动记录', 'Security Activity Log'],
  subtitle: [
    '仅保存在本设备上，用于记录敏感的安全与登录事件',
    'Saved only on this device to record sensitive security and login events',
  ],
  confirmClear: [
    '确定要清空本设备上的全部安全记录吗？此操作无法撤销。',
    'Are you sure you want to clear all local security records? This cannot be undone.',
  ],
  filterAuth: ['登录与锁定', 'Login & Lock'],
  filterBackup: ['备份', 'Backup'],
  filterDevice: ['设备', 'Devices'],
  empty: ['还没有安全活动记录', 'No security activities recorded'],
  clear: ['清空记录', 'Clear Records'],
} satisfies Rows;
