import type { Rows } from './rows';

/** Texts that say why a file or photo was not accepted. */
export const mediaErr = {
  badType: [
    '不支持的文件类型（仅支持 PDF/ZIP/文本/常见音视频）',
    'Unsupported file type (PDF/ZIP/text/common audio & video only)',
  ],
  tooLarge: ['文件过大（最大约 {mb}MB）', 'File too large (max about {mb}MB)'],
  notImage: ['不是图片', 'Not an image'],
  imageProcess: ['图片处理失败', 'Could not process image'],
  imageCompress: ['图片压缩失败', 'Image compression failed'],
  imageStillLarge: ['压缩后仍然过大，请换一张更小的图片', 'Still too large after compression — try a smaller image'],
  pickPhoto: ['请选择一张照片', 'Please choose a photo'],
  photoProcess: ['照片处理失败', 'Could not process photo'],
  photoCompress: ['照片压缩失败', 'Photo compression failed'],
  photoLarge: ['照片过大，请换一张', 'Photo too large — choose another'],
} satisfies Rows;
