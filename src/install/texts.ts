import type { Rows } from '../foundation/texts/rows';

/** Texts about adding the app to the home screen. */
export const pwaTexts = {
  close: ['关闭', 'Close'],
  homeTitle: ['添加到主屏幕（支持锁屏来电）', 'Add to Home Screen (Lockscreen Call Privilege)'],
  homeDesc: [
    '像普通应用一样打开，锁屏时也能收到来电。',
    'Opens like any other app and can ring while your phone is locked.',
  ],
  iosStep1: ['点浏览器底部的“分享”', 'Tap Share at the bottom of the browser'],
  iosStep2: ['选择“添加到主屏幕”', 'Choose “Add to Home Screen”'],
  iosStep3: ['从主屏幕打开，并开启通知', 'Open it from the Home Screen and turn on notifications'],
  androidStep1: ['打开浏览器菜单 ⋮', 'Open the browser menu ⋮'],
  androidStep2: ['选择“安装应用”或“添加到主屏幕”', 'Choose “Install app” or “Add to Home screen”'],
} satisfies Rows;

/** Texts of the card that offers a new version of the app. */
export const updateTexts = {
  label: ['有新版本', 'App Update Available'],
  available: ['有新版本', 'Update Available'],
  readyToReload: ['刷新即可使用最新版本', 'Reload to use the latest version'],
  updating: ['正在更新…', 'Updating…'],
  action: ['立即更新', 'Update Now'],
  duringCall: ['更新会结束正在进行的通话', 'The update ends your call'],
  duringVoice: ['更新会丢失正在录制的语音', 'The update drops the voice note that you are speaking'],
  duringDrawing: ['更新会清除白板上的内容', 'The update clears your whiteboard'],
  duringSheet: ['更新会丢失你还没有填完的内容', 'The update drops what you have begun to fill in'],
  duringFile: ['更新会中断正在传输的文件', 'The update stops a file that is on its way'],
  failed: ['更新没有成功，请检查网络后再试。', 'The update did not work. Check your network and try again.'],
  native: ['客户端直接更新', 'Update in the app'],
  downloading: ['正在客户端内下载更新包...', 'Downloading the update…'],
  needPermission: [
    '系统需要授予“允许安装未知应用”权限，以便客户端直接完成无缝安装。',
    'Allow “Install unknown apps” in the system settings, so that the app can install the update itself.',
  ],
  openSettings: ['前往系统设置授权', 'Open system settings'],
  download: ['直接下载', 'Download anyway'],
  ready: ['安装包已就绪，请在系统弹窗中确认安装', 'The update is ready. Confirm the installation when the system asks'],
  reinstall: ['重新安装', 'Install again'],
  trouble: [
    '下载更新遇到问题，您可重试或使用浏览器直接下载。',
    'The download did not work. Try again, or download in the browser.',
  ],
  retryDownload: ['重试下载', 'Try again'],
  browserDownload: ['浏览器下载', 'Download in browser'],
  digestInvalid: [
    '安装包校验摘要缺失或格式非法，已拒绝自动安装',
    'The update has no valid checksum, so it was not installed',
  ],
  startFailed: ['下载启动失败', 'The download did not start'],
  downloadFailed: ['下载更新包失败', 'The download failed'],
} satisfies Rows;
