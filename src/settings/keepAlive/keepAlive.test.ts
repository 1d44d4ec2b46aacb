import { beforeAll, expect, test } from 'vitest';
import { addTexts } from '../../foundation/texts/catalogs';
import { setLocale } from '../../foundation/translate';
import { formatHeartbeatAgo } from './formatHeartbeatAgo';
import { keepAliveTexts } from './texts';
import { keepAliveVendorTips } from './vendorTips';

beforeAll(() => {
  addTexts({ keepAlive: keepAliveTexts });
  setLocale('zh');
});

test.each([
  [-1, '0 秒前'],
  [59_999, '59 秒前'],
  [60_000, '1 分钟前'],
  [3_599_999, '59 分钟前'],
  [3_600_000, '1 小时前'],
])('the time since a heartbeat %i ms ago is shown in seconds, minutes or hours', (age, text) => {
  expect(formatHeartbeatAgo(1_000_000_000 - age, 1_000_000_000)).toBe(text);
});

test('if the phone’s background service has sent no heartbeat yet, the app says that it waits for the first one', () => {
  for (const at of [undefined, 0, -1]) expect(formatHeartbeatAgo(at)).toBe('等待首次心跳');
});

test.each([
  ['HUAWEI', 'HONOR', '荣耀 (MagicOS)'],
  ['OnePlus', '', 'OPPO / 一加 / 真我 (ColorOS)'],
  ['Google', 'google', 'Google'],
  ['', 'Fairphone', 'Fairphone'],
  ['', '', 'Android 设备'],
])('a phone made by %s and sold as %s gets the instructions for %s', (manufacturer, brand, label) => {
  expect(keepAliveVendorTips(manufacturer, brand, 'zh').brandLabel).toBe(label);
});
