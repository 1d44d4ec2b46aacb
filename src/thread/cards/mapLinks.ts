/**
 * Makes links that open a location in different map apps. Chinese maps use coordinates that are shifted by some hundred metres. So the
 * links to three of them say that these coordinates come from GPS and have to be converted.
 */
import type { TextKey } from '../../foundation/texts/catalogs';
import type { LocationBody } from '../../protocol/structuredBody';

export type Place = Pick<LocationBody, 'lat' | 'lon' | 'label'>;
export type MapId = 'amap' | 'baidu' | 'qqmap' | 'apple' | 'web';
export type MapLink = { id: MapId; name: TextKey; hint: TextKey; web: string; app?: string };
type Device = { userAgent: string; platform: string; maxTouchPoints: number };

export const coordinatesOf = ({ lat, lon }: Place): string => `${lat.toFixed(5)}, ${lon.toFixed(5)}`;

const isIphoneOrIpad = ({ userAgent, platform, maxTouchPoints }: Device): boolean =>
  /iPhone|iPad|iPod/.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1);

const MAX_PLACE_NAME_LENGTH_IN_MAP_LINK = 80;
/**
 * Formats a coordinate with at most six decimals, which is exact to about 10 cm. With more decimals, JavaScript could write a small number
 * as "1e-7", which map apps do not understand.
 */
const decimalText = (degrees: number): string => String(Number(degrees.toFixed(6)));

/**
 * Shortens the name of a place for a link. This never cuts an emoji or other character in half, because `encodeURIComponent` would throw.
 */
export const placeName = ({ label }: Place): string =>
  [...(label?.trim() ?? '')]
    .slice(0, MAX_PLACE_NAME_LENGTH_IN_MAP_LINK)
    .join('')
    .replace(/\p{Cs}/gu, '');

/** Returns links to all map apps that this device can open. `unnamed` is the text for a place without a name. */
export function mapLinks(place: Place, unnamed: string, device: Device): MapLink[] {
  const [lat, lon] = [decimalText(place.lat), decimalText(place.lon)];
  const name = encodeURIComponent(placeName(place) || unnamed);
  const isPhone = isIphoneOrIpad(device);
  const amap = `//viewMap?sourceApplication=Halvex&poiname=${name}&lat=${lat}&lon=${lon}&dev=1`;
  const baidu = `marker?location=${lat},${lon}&title=${name}&content=${name}&coord_type=wgs84`;
  const links: MapLink[] = [
    {
      id: 'amap',
      name: 'maps.amap',
      hint: 'maps.amapHint',
      app: `${isPhone ? 'iosamap' : 'androidamap'}:${amap}`,
      web: `https://uri.amap.com/marker?position=${lon},${lat}&name=${name}&coordinate=wgs84&callnative=1`,
    },
    {
      id: 'baidu',
      name: 'maps.baidu',
      hint: 'maps.baiduHint',
      app: `baidumap://map/${baidu}`,
      web: `https://api.map.baidu.com/${baidu}&output=html`,
    },
    {
      id: 'qqmap',
      name: 'maps.qqmap',
      hint: 'maps.qqmapHint',
      app: `qqmap://map/routeplan?type=drive&to=${name}&tocoord=${lat},${lon}&coord_type=1&referer=Halvex`,
      web: `https://apis.map.qq.com/uri/v1/marker?marker=coord:${lat},${lon};title:${name}&coord_type=1&referer=Halvex`,
    },
    {
      id: 'apple',
      name: 'maps.apple',
      hint: 'maps.appleHint',
      web: `https://maps.apple.com/?q=${name}&ll=${lat},${lon}`,
    },
    {
      id: 'web',
      name: 'maps.web',
      hint: 'maps.webHint',
      web: `https://www.openstreetmap.org/?mlat=${lat}&mlon=${lon}#map=16/${lat}/${lon}`,
    },
  ];
  const hasApple = isPhone || device.userAgent.includes('Macintosh');
  return links.filter(({ id }) => id !== 'apple' || hasApple);
}
