import type { Rows } from './rows';

/** Texts about the profile and the settings that are also needed outside of the Me tab. */
export const profile = {
  nickname: ['昵称', 'Display name'],
  lockPinInvalid: ['请设置 4–6 位数字 PIN', 'Set a 4–6 digit PIN'],
  processing: ['处理中…', 'Working…'],
  storageProtected: ['已保护', 'Protected'],
  wiping: ['正在清除…', 'Erasing…'],
  saveFail: ['保存失败', 'Save failed'],
  avatarFail: ['头像更换失败', 'Could not change your photo'],
  signOutFailed: [
    '无法退出：你的好友没能保存在此设备上，所以什么都没有删除。请稍后再试。',
    'You are still signed in. Your friends could not be kept safe on this device, so nothing was deleted. Try again later.',
  ],
  heldOpen: [
    '清除还没有完成。如果 Halvex 还开着另一个标签页，请关闭它。',
    'This device is not cleared yet. If Halvex is open in another tab, close that one.',
  ],
  handleTaken: ['@{id} 已被别人注册', '@{id} belongs to somebody else'],
  handleTakenHint: [
    '请换一个 QuorID，朋友才能找到你，账号也才有云端备份。',
    'Choose another QuorID, so that friends can find you and your account is backed up.',
  ],
} satisfies Rows;
