import { expect, test } from 'vitest';
import { mapLinks } from './mapLinks';

const PC = { userAgent: 'Mozilla/5.0 (X11; Linux x86_64)', platform: 'Linux x86_64', maxTouchPoints: 0 };
const IPHONE = { userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0)', platform: 'iPhone', maxTouchPoints: 5 };
const IPAD = { userAgent: 'Mozilla/5.0 (Macintosh)', platform: 'MacIntel', maxTouchPoints: 5 };
const MAC = { ...IPAD, maxTouchPoints: 0 };
const BUND = { lat: 31.2304, lon: 121.4737, label: ' 外滩 & co ' };
const name = encodeURIComponent('外滩 & co');

test('the maps of mainland China are told that it is a GPS position', () => {
  const [amap, baidu, qqmap] = mapLinks(BUND, '?', PC);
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
  ['a PC', PC, 'androidamap:', false],
  ['an iPhone', IPHONE, 'iosamap:', true],
  ['an iPad, which says that it is a Mac', IPAD, 'iosamap:', true],
  ['a Mac', MAC, 'androidamap:', true],
])('%s is offered what it may have', (_what, device, scheme, hasApple) => {
  const maps = mapLinks(BUND, '?', device);
  expect(maps[0]?.app?.startsWith(scheme)).toBe(true);
  expect(maps.some(({ id }) => id === 'apple')).toBe(hasApple);
});

test('whatever a peer calls a place, and wherever it is, the links are links', () => {
  const [amap] = mapLinks({ lat: 1e-7, lon: -1e-5, label: `${'x'.repeat(79)}\ud83d&lat=5` }, 'Destination', PC);
  expect(amap?.app).toContain(`poiname=${'x'.repeat(79)}&lat=0&lon=-0.00001&`);
  expect(mapLinks({ lat: 1, lon: 2, label: ' ' }, 'Destination', PC)[0]?.app).toContain('poiname=Destination&');
});
