import { expect, test } from 'vitest';
import { mapLinks } from './mapLinks';

const LINUX_PC = { userAgent: 'Mozilla/5.0 (X11; Linux x86_64)', platform: 'Linux x86_64', maxTouchPoints: 0 };
const IPHONE = { userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0)', platform: 'iPhone', maxTouchPoints: 5 };
const IPAD = { userAgent: 'Mozilla/5.0 (Macintosh)', platform: 'MacIntel', maxTouchPoints: 5 };
const MAC = { ...IPAD, maxTouchPoints: 0 };
const PLACE_IN_SHANGHAI = { lat: 31.2304, lon: 121.4737, label: ' 外滩 & co ' };
const name = encodeURIComponent('外滩 & co');

test('links to Chinese map apps say that the coordinates come from GPS, so that the apps convert them', () => {
  const [amap, baidu, qqmap] = mapLinks(PLACE_IN_SHANGHAI, '?', LINUX_PC);
  expect([amap, baidu, qqmap].flatMap((map) => [map?.app, map?.web])).toEqual([
    `androidamap://viewMap?sourceApplication=Halvex&poiname=${name}&lat=31.2304&lon=121.4737&dev=1`,
    `https://uri.amap.com/marker?position=121.4737,31.2304&name=${name}&coordinate=wgs84&callnative=1`,
    `baidumap://map/marker?location=31.2304,121.4737&title=${name}&content=${name}&coord_type=wgs84`,
    `https://api.map.baidu.com/marker?location=31.2304,121.4737&title=${name}&content=${name}&coord_type=wgs84&output=html`,
    `qqmap://map/routeplan?type=drive&to=${name}&tocoord=31.2304,121.4737&coord_type=1&referer=Halvex`,
    `https://apis.map.qq.com/uri/v1/marker?marker=coord:31.2304,121.4737;title:${name}&coord_type=1&referer=Halvex`,
  ]);
});

test.each([
  ['a PC', LINUX_PC, 'androidamap:', false],
  ['an iPhone', IPHONE, 'iosamap:', true],
  ['an iPad, which says that it is a Mac', IPAD, 'iosamap:', true],
  ['a Mac', MAC, 'androidamap:', true],
])('a shared location has links to the map apps that the device can open: %s', (_what, device, scheme, hasApple) => {
  const maps = mapLinks(PLACE_IN_SHANGHAI, '?', device);
  expect(maps[0]?.app?.startsWith(scheme)).toBe(true);
  expect(maps.some(({ id }) => id === 'apple')).toBe(hasApple);
});

test('a link to a map app is valid even if the place has no name, a name that was cut inside an emoji, or coordinates close to zero', () => {
  const [amap] = mapLinks({ lat: 1e-7, lon: -1e-5, label: `${'x'.repeat(79)}\ud83d&lat=5` }, 'Destination', LINUX_PC);
  expect(amap?.app).toContain(`poiname=${'x'.repeat(79)}&lat=0&lon=-0.00001&`);
  expect(mapLinks({ lat: 1, lon: 2, label: ' ' }, 'Destination', LINUX_PC)[0]?.app).toContain('poiname=Destination&');
});
