import type { Rows } from '../foundation/texts/rows';

/** The texts of the QR scanner. They are loaded together with the scanner. */
export const scannerTexts = {
  hint: ['将二维码放入框内即可扫描', 'Align QR code within the frame to scan'],
  album: ['从相册选择', 'Select from Album'],
  processing: ['正在识别…', 'Scanning…'],
  noQrFound: ['图片中没有找到有效的二维码', 'No valid QR code found in the image'],
  torchOn: ['点击打开手电筒', 'Tap to turn on light'],
  torchOff: ['点击关闭手电筒', 'Tap to turn off light'],
  cameraInsecure: ['扫码需要通过 HTTPS 打开', 'QR Scanner requires an HTTPS secure context'],
  cameraDenied: [
    '相机权限被拒绝。请在系统设置中允许本站使用相机，或改为粘贴。',
    'Camera permission denied. Allow camera for this site in system settings, or paste instead.',
  ],
  cameraMissing: ['没有找到相机。', 'No camera found.'],
  cameraBusy: ['相机正被其他应用使用，请关闭后重试。', 'Camera is in use by another app. Close it and try again.'],
  cameraFail: [
    '无法打开相机。请检查权限，或直接粘贴 / 输入。',
    'Could not open the camera. Check permissions, or paste / type instead.',
  ],
} satisfies Rows;
