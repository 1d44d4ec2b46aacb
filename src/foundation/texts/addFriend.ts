import type { Rows } from './rows';

/** The sheet that adds a friend, and the own card in it. */
export const addFriend = {
  title: ['添加好友', 'Add Friend'],
  mineHint: ['把你的 QuorID 告诉朋友，对方就能加你', 'Share your QuorID so that friends can add you'],
  badInput: ['输入对方的账号，或粘贴邀请链接', 'Enter their account or paste an invite link'],
  self: ['不能添加自己', 'You cannot add yourself'],
  shareText: ['在 Halvex 加我为好友：{code}', 'Add me on Halvex: {code}'],
  shareTitle: ['Halvex 好友邀请', 'Halvex Friend Invite'],
  copied: ['已复制', 'Copied'],
  systemShare: ['分享', 'Share'],
  qrGenerating: ['正在生成…', 'Generating…'],
  qrHint: ['扫一扫，加我为好友', 'Scan to add as friend'],
  linkCopied: ['链接已复制', 'Link copied'],
  addHint: ['请核对 QuorID，或让对方发来邀请链接', 'Check the QuorID, or ask them for an invite link'],
  sendRequest: ['发送申请', 'Send request'],
  friendRequestNotif: ['好友申请', 'Friend request'],
  searching: ['正在查找…', 'Querying node…'],
  searchPh: ['输入 QuorID（如 @mike888）或链接', 'Enter QuorID (e.g. @mike888) or link'],
  sendMessage: ['发消息', 'Send Message'],
  userNotFound: ['未找到该用户', 'User not found'],
  copyQuorId: ['复制 QuorID', 'Copy QuorID'],
  hideQrBtn: ['收起二维码', 'Hide QR'],
  showQrBtn: ['显示二维码', 'Show QR'],
  notFound: ['未找到该用户', 'User not found'],
  alreadyFriends: ['已经是好友', 'Already friends'],
  alreadyInGroup: ['你已在群聊中', 'Already in this group'],
} satisfies Rows;
