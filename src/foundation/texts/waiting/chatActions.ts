import type { Rows } from '../rows';

/** Calls, in the sheet of things to send beside text. */
export const chatActions = {
  groupVideo: ['群视频', 'Group Video'],
  singleVideo: ['视频通话', 'Video Call'],
  groupAudio: ['群语音', 'Group Audio'],
  singleAudio: ['语音通话', 'Voice Call'],
} satisfies Rows;
