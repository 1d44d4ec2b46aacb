import type { Rows } from '../foundation/texts/rows';

/** Texts for sharing the user's location, and for choosing a map app. */
export const mapsTexts = {
  ask: ['把你当前的位置发给“{name}”？', 'Send your current location to “{name}”?'],
  finding: ['正在获取当前位置…', 'Finding your location…'],
  stillFinding: ['正在获取当前位置，请稍候…', 'Still finding your location, one moment…'],
  findFail: ['定位失败（请允许获取位置）', 'Location failed (please allow location access)'],
  title: ['选择地图导航', 'Open with'],
  place: ['目标位置', 'Destination'],
  amap: ['高德地图', 'Amap'],
  amapHint: ['精准导航 · 推荐', 'Precise directions · recommended in China'],
  baidu: ['百度地图', 'Baidu Maps'],
  baiduHint: ['路线规划 · 全景探索', 'Routes and street views'],
  qqmap: ['腾讯地图', 'Tencent Maps'],
  qqmapHint: ['实时路况 · 导航', 'Live traffic and directions'],
  apple: ['Apple 地图', 'Apple Maps'],
  appleHint: ['iOS 原生地图', 'Built into your device'],
  web: ['网页版地图 (OpenStreetMap)', 'Web map (OpenStreetMap)'],
  webHint: ['在浏览器中直接查看', 'Opens in the browser'],
  notOpened: ['未打开「{name}」App？点此在网页中查看', '{name} did not open? View it on the web'],
} satisfies Rows;

/** Texts for the sheet in which the user gives a contact a name of their own choice. */
export const remarkTexts = {
  title: ['联系人', 'Contact'],
  original: ['原昵称：{name}', 'Original name: {name}'],
  copied: ['账号已复制', 'Number copied'],
  copyCode: ['复制账号 {code}', 'Copy number {code}'],
  placeholder: ['备注（留空则显示原昵称）', 'Remark (leave empty to use original name)'],
} satisfies Rows;

/** Texts of the sheet that offers everything that can be sent besides text. */
export const chatActionsTexts = {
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
