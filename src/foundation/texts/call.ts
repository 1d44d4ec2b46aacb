import type { Rows } from './rows';

/** One-to-one calls, and how they appear in the conversation. */
export const call = {
  kindVideo: ['视频', 'Video'],
  kindAudio: ['语音', 'Voice'],
  ended: ['{kind}通话已结束', '{kind} call ended'],
  endedDur: ['{kind}通话 {dur}', '{kind} call · {dur}'],
  rejectRemote: ['{kind}通话 · 对方已拒绝', '{kind} call · they declined'],
  rejectSelf: ['{kind}通话 · 已拒绝', '{kind} call · you declined'],
  cancelRemote: ['{kind}通话 · 对方已取消', '{kind} call · they cancelled'],
  cancelSelf: ['{kind}通话 · 已取消', '{kind} call · you cancelled'],
  busy: ['{kind}通话 · 对方正忙', '{kind} call · they are busy'],
  missedRemote: ['{kind}通话 · 未接听', '{kind} call · not answered'],
  missedSelf: ['{kind}通话 · 无人接听', '{kind} call · no answer'],
  failed: ['{kind}通话 · 连接失败', '{kind} call · could not connect'],
  noAnswerRemote: ['{kind}通话 · 对方未接听', '{kind} call · they did not answer'],
  staleInvite: ['错过了{kind}来电', '{kind} call · missed while you were away'],
  unsupported: ['当前环境不支持通话', 'Calls are not supported here'],
  startFail: ['无法发起通话', 'Could not start the call'],
  startFailDetail: ['无法发起通话：{err}', 'Could not start the call: {err}'],
  acceptFail: ['无法接听', 'Could not answer the call'],
  acceptFailDetail: ['无法接听：{err}', 'Could not answer the call: {err}'],
} satisfies Rows;
