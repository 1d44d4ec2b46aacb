import type { Rows } from './rows';

/** Notices about calls in a conversation. The other texts about calls are loaded with the calls. */
export const call = {
  kindVideo: ['视频', 'Video'],
  kindAudio: ['语音', 'Voice'],
  ended: ['{kind}通话已结束', '{kind} call ended'],
  endedDur: ['{kind}通话 {dur}', '{kind} call ended · {dur}'],
  rejectRemote: ['{kind}通话 · 对方已拒绝', '{kind} call declined'],
  rejectSelf: ['{kind}通话 · 已拒绝', 'Declined {kind} call'],
  cancelRemote: ['{kind}通话 · 对方已取消', '{kind} call cancelled'],
  cancelSelf: ['{kind}通话 · 已取消', 'Cancelled {kind} call'],
  busy: ['{kind}通话 · 对方正忙', 'Busy — could not connect {kind} call'],
  missedRemote: ['{kind}通话 · 未接听', 'Missed {kind} call'],
  missedSelf: ['{kind}通话 · 无人接听', '{kind} call not connected'],
  failed: ['{kind}通话失败，请检查麦克风和摄像头权限', '{kind} call failed — check microphone/camera permissions'],
  noAnswerRemote: ['{kind}通话 · 对方未接听', 'No answer on {kind} call'],
  staleInvite: ['错过了{kind}来电（邀请已过期）', 'Missed {kind} call (invite expired)'],
  unsupported: ['通话需要 HTTPS 和麦克风权限', 'Calls need HTTPS and microphone access'],
  startFail: ['无法发起通话', 'Could not start call'],
  startFailDetail: ['无法发起通话：{err}', 'Could not start call: {err}'],
  acceptFail: ['无法接听', 'Could not answer'],
  acceptFailDetail: ['无法接听：{err}', 'Could not answer: {err}'],
} satisfies Rows;
