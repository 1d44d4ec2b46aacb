import type { Rows } from './rows';

/** The sheet with what there is beside text. */
export const chatActions = {
  sheetTitle: ['发送', 'Send'],
  image: ['图片', 'Photos'],
  file: ['加密文件', 'Encrypted File'],
  groupVideo: ['群视频', 'Group Video'],
  singleVideo: ['视频通话', 'Video Call'],
  groupAudio: ['群语音', 'Group Audio'],
  singleAudio: ['语音通话', 'Voice Call'],
  location: ['位置', 'Share Location'],
  card: ['名片', 'Contact Card'],
} satisfies Rows;
