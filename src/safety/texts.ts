import type { Rows } from '../foundation/texts/rows';

/** Texts of the sheet where two people compare their safety numbers. */
export const safetyTexts = {
  intro: [
    '与 {name} 当面或通过电话核对这串数字。一致就说明没有人能偷看你们的聊天。',
    'Compare this number with {name}, in person or on a call. If it matches, nobody can read along.',
  ],
  where: [
    '{name} 在和你的聊天里点右上角的“⋮”，再点“核对安全码”，就能看到。',
    '{name} finds it in the chat with you: tap ⋮ at the top, then “Verify safety number”.',
  ],
  calcFail: ['无法计算安全码', 'Could not compute safety number'],
  calculating: ['正在计算…', 'Calculating…'],
  hideQr: ['收起二维码', 'Hide QR code'],
  showQr: ['显示二维码', 'Show QR code'],
  copied: ['已复制', 'Copied'],
  copy: ['复制安全码', 'Copy number'],
  qrHint: ['同一串数字，供对方的手机扫描', 'The same number, for their phone to scan'],
  compareTitle: ['核对对方的安全码', 'Compare with their number'],
  comparePh: ['粘贴或输入对方的数字', 'Paste or type their digits'],
  scanStart: ['扫码核对', 'Scan to compare'],
  match: ['✓ 数字一致', '✓ Numbers match'],
  mismatch: [
    '安全码不一致。对方可能换了设备或重装了应用，点下方按钮重新校准。',
    'Safety numbers do not match. The contact might have switched devices or reinstalled. Tap below to re-calibrate.',
  ],
  mismatchHint: [
    '请先确认 {name} 打开的是与你的聊天。如果仍不一致，可能有人在偷看：请不要在这里发送私密内容。',
    'First make sure that {name} has opened the chat with you. If the numbers still differ, somebody may be reading along: send nothing private here.',
  ],
  faceAck: ['我已当面核对，与对方屏幕上的数字一致', 'I compared the digits in person and they match their screen'],
  verified: ['已核对', 'Verified'],
  confirmMatch: ['确认一致', 'Confirm match'],
  markVerified: ['标记为已核对', 'Mark as verified'],
  resetting: ['正在校准…', 'Calibrating…'],
  resetCta: ['重新校准私密通道', 'Re-calibrate Private Channel'],
  resetHint: [
    '消息无法解密时使用。之后请重新核对安全码。',
    'For when messages can no longer be read. Compare the safety number again afterwards.',
  ],
  footer: ['对方账号：{did}', 'Their account: {did}'],
} satisfies Rows;
