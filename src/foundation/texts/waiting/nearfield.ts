import type { Rows } from '../rows';

/** Adding someone who stands next to the user. */
export const nearfield = {
  title: ['近场碰一碰配对', 'Nearfield Proximity Radar Pairing'],
  subtitle: ['两台手机靠近，同时打开这个页面', 'Hold both phones close and open this screen on each'],
  searching: ['正在查找附近的设备…', 'Searching for nearby devices…'],
  searchingHint: ['请让对方也打开“添加好友”里的碰一碰', 'Ask the other person to open this under “Add Friend”, too'],
  matchedFound: ['找到附近的设备', 'Nearby device found'],
  sasHint: ['确认两台手机显示相同的数字', 'Check that both phones show the same digits'],
  retry: ['重新查找', 'Scan Again'],
  confirmPair: ['添加为可信好友', 'Add as Trusted Friend'],
} satisfies Rows;
