import type { Rows } from './rows';

/** Notices about encryption sessions that were started again. */
export const reset = {
  title: ['安全码已改变', 'Safety number changed'],
  body: [
    '你与 {name} 的会话已重建。如果对方没有更换设备，请先当面核对再继续。',
    'Your session with {name} was rebuilt. If they did not change devices, verify in person before continuing.',
  ],
  cta: ['立即核对', 'Verify now'],
  manualTitle: ['重新连接前请确认', 'Confirm before reconnecting'],
  manualBody: [
    '今天与对方的加密通道已自动修复太多次。确认后将重新加密。如果双方都没有换手机，请先核对安全码。',
    'The encrypted channel with this peer was auto-repaired too many times today. Confirming will re-encrypt. If neither of you got a new phone, verify the safety number first.',
  ],
  manualAsk: [
    '你和 {name} 会换用新的加密密钥。聊天记录和安全码都保持不变。',
    'You and {name} get new encryption keys. Your messages and the safety number stay as they are.',
  ],
  manualConfirm: ['确认重新连接', 'Confirm reconnect'],
} satisfies Rows;
