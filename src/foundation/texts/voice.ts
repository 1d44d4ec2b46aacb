import type { Rows } from './rows';

/** Texts for recording a voice message. */
export const voice = {
  tooShort: ['按住说话', 'Hold to talk'],
  empty: ['没有录到声音', 'Empty recording'],
  tooLong: ['语音过长，请缩短后重试', 'Voice message too long — shorten and retry'],
  unsupported: ['当前环境不支持录音', 'Recording is not supported here'],
  noMic: ['无法使用麦克风', 'Cannot access the microphone'],
  releaseCancel: ['松开取消', 'Release to cancel'],
  releaseSend: ['松开发送 · 上滑或左滑取消', 'Release to send · slide up or left to cancel'],
  holdAria: ['按住说话', 'Hold to talk'],
  holdHint: [
    '按住说话。使用键盘或屏幕阅读器时：按一下开始，再按一下发送',
    'Hold to talk. With a keyboard or screen reader: press to start, press again to send',
  ],
  tapSend: ['录音中 {n} 秒，点击发送', '{n}s — tap to send'],
  endedByCall: ['录音因通话中断', 'A call ended the recording'],
  stopSend: ['停止并发送', 'Stop and send'],
} satisfies Rows;
