import type { Rows } from '../../foundation/texts/rows';

/** Texts about moving an account between two devices side by side. */
export const quorSyncTexts = {
  title: ['面对面扫码换机', 'Move face to face'],
  badge: ['私密直连', 'Private and direct'],
  subtitle: ['设备面对面直接迁移 · 聊天记录与账号无损换机', 'From device to device: account and chats, complete'],
  intro: [
    'Halvex 会在两台设备之间建立端到端加密的直连，直接同步账号凭证、聊天记录和联系人。任何服务器都无法读取这些数据。',
    'Halvex connects the two devices directly, encrypted from end to end, and moves account, chats and contacts. No server can read the data.',
  ],
  asSender: ['我是旧设备（发送数据）', 'This is the old device (it sends)'],
  asSenderHint: [
    '生成一次性配对码，等待新设备扫码接收全量历史',
    'Shows a one-time code for the new device, which then receives everything',
  ],
  asReceiver: ['我是新设备（接收数据）', 'This is the new device (it receives)'],
  asReceiverHint: [
    '扫描旧设备屏幕二维码，立即建立加密隧道并恢复数据',
    'Scans the code on the old device and takes its data over an encrypted connection',
  ],
  back: ['返回选择', 'Back'],
  askPassword: ['输入本地密码', 'Enter your local password'],
  askPasswordText: [
    '账号即将离开这台设备。只有知道密码的人才能带走它。',
    'The account is about to leave for another device. Only somebody who knows the password can take it along.',
  ],
  oldDevice: ['旧设备: {name}', 'Old device: {name}'],
  scanHint: [
    '在新设备上打开 Halvex，点“扫码换机”并扫描此二维码。那里已有账号的话，用聊天列表上方的扫码按钮。',
    'Open Halvex on the new device, choose “Scan Device Migration QR” and scan this code. If there is an account already, use the scan button above its chats.',
  ],
  askCode: ['新设备上显示 {code} 吗？', 'Does the new device show {code}?'],
  askCodeText: ['确认之前不会发送任何数据。', 'Nothing is sent before you say so.'],
  sameCode: ['是，开始发送', 'Yes, send everything'],
  otherCode: ['不是', 'No'],
  codeHere: ['请在旧设备上确认这六位数字', 'Confirm these six digits on the old device'],
  frozenTab: [
    '请关闭 Halvex 的其他标签页和窗口，然后重试',
    'Close all other tabs and windows with Halvex, then try again',
  ],
  refused: [
    '已断开连接，没有发送任何数据。可能有别人扫描了配对码，请重新生成。',
    'Disconnected, and nothing was sent. Somebody else may have scanned the code: make a new one.',
  ],
  newCode: ['重新生成配对码', 'Make a new code'],
  speed: ['速度: {n} KB/s', 'Speed: {n} KB/s'],
  transferred: ['已传输: {n} KB', 'Sent: {n} KB'],
  awaitNew: [
    '数据已完整发送给新设备，待新设备确认即可完成！',
    'Everything was sent. It is done once the new device confirms.',
  ],
  goesOnThere: [
    '新消息会在新设备上接收，这台设备可以收起来了。',
    'New messages arrive there from now on. You can put this device away.',
  ],
  leftText: ['新消息会在那台设备上接收，不再发到这里。', 'New messages arrive there, and no longer here.'],
  waiting: ['还有 {n} 条内容未发出', 'Not sent yet: {n}'],
  waitingText: [
    '其中的照片和文件只在这台设备上，换机后不会再发出。请等它们发出后再确认一次。',
    'Photos and files among it lie on this device only, which sends nothing after the move. Wait until they have left, then confirm once more.',
  ],
  goWithout: ['不等了', 'Go on'],
  waitForThem: ['等待', 'Wait'],
  askStay: ['新设备上有您的聊天记录吗？', 'Does the new device show your chats?'],
  askStayText: [
    '全部数据已经发给它了。新消息会留在网关，等您在其中一台设备上继续使用。',
    'Everything has been sent there. New messages wait at the gateway for the device on which you go on.',
  ],
  stay: ['没有，继续用这台', 'No, go on here'],
  stayNot: ['有', 'Yes'],
  stayHere: ['继续在这里使用', 'Use it here again'],
  stored: ['新设备已保存全部数据。', 'The new device has stored everything.'],
  ownPassword: ['输入旧设备上的密码', 'Enter your password of the old device'],
  ownPasswordText: ['新设备以后也使用它。', 'This device will use it, too.'],
  passwordPlaceholder: ['至少 6 位', 'At least 6 characters'],
  needPassword: [
    '请先输入旧设备上的密码，至少 6 位',
    'First enter your password of the old device. It has at least 6 characters',
  ],
  scan: ['扫描旧设备 QuorSync 二维码', 'Scan the code on the old device'],
  connect: ['连接旧设备', 'Connect to the old device'],
  chunks: ['分块进度: {i} / {n}', 'Part {i} of {n}'],
  complete: ['换机同步完成！数据已安全写入本地', 'Done! Everything is safely stored on this device'],
  contacts: ['好友联系人', 'Friends'],
  messages: ['聊天记录', 'Messages'],
  groups: ['群聊密钥', 'Groups'],
  start: ['开始使用新设备', 'Start using this device'],

  ready: ['就绪', 'Ready'],
  pairing: ['正在初始化 P2P 直连通道与安全证书...', 'Preparing the direct connection…'],
  connected: ['P2P 直连已建立，开始端到端密钥握手', 'The two devices are connected'],
  exporting: ['发送迁移数据概览...', 'Sending an overview…'],
  streaming: [
    '正在对等迁移: {i}/{n} 块 ({c} 联系人, {m} 消息)',
    'Sending part {i} of {n} ({c} {c|contact|contacts}, {m} {m|message|messages})',
  ],
  sent: [
    '🎉 换机数据传输完毕！目标设备正在同步解密写入...',
    '🎉 Everything was sent! The new device is decrypting and storing it…',
  ],
  offered: [
    '接收元数据: {c} 联系人, {m} 消息',
    '{c} {c|contact|contacts} and {m} {m|message|messages} are on their way',
  ],
  receiving: ['正在接收分块: {i}/{total}', 'Receiving part {i} of {total}'],
  checking: ['重组并验证数据包完整性...', 'Checking that everything is complete…'],

  linkState: ['P2P 链路状态: {state}', 'The direct connection is {state}'],
  handshakeTimeout: [
    'P2P 握手超时，请确保两台设备在同一网络并保持屏幕常亮',
    'The two devices did not find each other in time. Keep both in the same network, with their screens on',
  ],
  brokenOff: [
    '连接在全部数据保存之前中断了。请重试。',
    'The connection ended before everything was stored. Please try again.',
  ],
  maybeStored: [
    '连接在新设备确认之前中断了。它可能已经收到全部数据。',
    'The connection ended before the new device confirmed. It may have everything.',
  ],
  invalidCode: [
    '无效的 QuorSync 配对码，请扫描旧设备生成的专用二维码',
    'This is no pairing code. Scan the one that the old device shows',
  ],
  kept: ['已保留这台设备上的账号，没有导入任何数据。', 'The account on this device stays, and nothing was taken over.'],
  startFailed: ['启动发送端失败: {message}', 'The old device could not start: {message}'],
  sendingFailed: ['发送失败: {message}', 'Not everything was sent: {message}'],
  connectFailed: ['接收端连接失败: {message}', 'The new device could not connect: {message}'],
  tryAgain: ['请重试', 'Please try again'],
  restoreFailed: ['数据未能导入: {message}', 'The data could not be taken over: {message}'],
} satisfies Rows;
