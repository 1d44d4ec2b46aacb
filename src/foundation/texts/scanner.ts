import type { Rows } from './rows';

/** The QR scanner. */
export const scanner = {
  title: ['扫一扫', 'Scan QR Code'],
  hint: ['将二维码放入框内即可扫描', 'Align QR code within the frame to scan'],
  album: ['从相册选择', 'Select from Album'],
  cameraInsecure: ['扫码需要通过 HTTPS 打开', 'QR Scanner requires an HTTPS secure context'],
  noQrFound: ['图片中没有找到有效的二维码', 'No valid QR code found in the image'],
  copySuccess: ['扫描内容已复制', 'Scanned content copied'],
  torchOn: ['点击打开手电筒', 'Tap to turn on light'],
  torchOff: ['点击关闭手电筒', 'Tap to turn off light'],
  processing: ['正在识别…', 'Scanning…'],
  actionJoinGroup: ['加入群聊', 'Join Group'],
  actionEnterGroup: ['进入群聊', 'Enter Group Chat'],
  alreadyJoinedGroup: ['你已在群聊中', 'Already in this group'],
} satisfies Rows;
