import type { Rows } from './rows';

/** Texts that many screens share. */
export const common = {
  me: ['我', 'Me'],
  cancel: ['取消', 'Cancel'],
  confirm: ['确定', 'OK'],
  copy: ['复制', 'Copy'],
  copied: ['已复制', 'Copied'],
  more: ['更多', 'More'],
  search: ['搜索', 'Search'],
  delete: ['删除', 'Delete'],
  save: ['保存', 'Save'],
  close: ['关闭', 'Close'],
  loading: ['正在加载…', 'Loading…'],
  bootFail: ['应用启动失败', 'Could not start the app'],
  notStarted: [
    '无法读取本设备上保存的内容，没有删除任何数据。请关闭其他 Halvex 标签页或重启浏览器，然后重试',
    'What this device has stored could not be read. Nothing was deleted. Close other tabs of Halvex or restart the browser, then try again',
  ],
  oldBrowser: [
    '这个浏览器太旧了。请更新，或使用 {browsers} 及更新的版本。',
    'This browser is too old. Please update it, or use {browsers} or newer.',
  ],
  plainHttp: [
    '这个地址以 http:// 开头，浏览器在这里不提供加密。请改用 https:// 打开；在运行网关的电脑上也可以用 http://localhost 打开。',
    'This address begins with http://, where browsers lend no encryption. Open it with https://, or as http://localhost on the machine that runs the gateway.',
  ],
  retry: ['重试', 'Retry'],
  offline: ['离线', 'Offline'],
  justNow: ['刚刚', 'Just now'],
  enabled: ['已开启', 'On'],
  disabled: ['已关闭', 'Off'],
  logout: ['退出登录', 'Sign out'],
  all: ['全部', 'All'],
  never: ['从未', 'Never'],
  refresh: ['刷新', 'Refresh'],
  edit: ['编辑', 'Edit'],
  download: ['下载', 'Download'],
  retrying: ['正在重试…', 'Retrying…'],
  preview: ['预览', 'Preview'],
  holdsForNow: [
    '本设备空间不足，这个设置重新打开应用后会失效',
    'This device has no room to keep that choice. It holds until the app is opened again',
  ],
  maybeUnheard: [
    '如果有内容对方还没有收到，继续的话就再也收不到了。',
    'Whatever others have not heard of yet, they never will if you go on.',
  ],
  unreadable: ['无法读取此文件，请重新选择', 'This file cannot be read. Please choose it again'],
  storageFull: ['本设备空间不足，请先清理出空间', 'This device has no room left. Free some space first'],
} satisfies Rows;
