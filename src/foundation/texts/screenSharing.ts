import type { Rows } from './rows';

/** Texts for sharing the screen in calls and meetings. */
export const screenSharing = {
  sharingScreen: ['正在共享屏幕', 'Sharing screen'],
  stopShare: ['停止共享', 'Stop Sharing'],
  shareScreen: ['共享屏幕', 'Share Screen'],
  screenShareErr: ['屏幕共享启动失败', 'Failed to start screen sharing'],
  screenShareMobileUnsupported: [
    '移动设备不支持屏幕共享，请在电脑浏览器中发起。',
    'Screen sharing is not supported on mobile devices. Please initiate from desktop browser.',
  ],
  screenShareVideoOnly: ['仅视频通话支持屏幕共享', 'Screen sharing is only supported in video calls'],
} satisfies Rows;
