import type { Rows } from '../../../foundation/texts/rows';

/** Texts of the sheet that pairs two devices close together. */
export const nearfieldTexts = {
  title: ['近场碰一碰配对', 'Nearfield Proximity Radar Pairing'],
  subtitle: ['两台手机靠近，同时打开这个页面', 'Hold both phones close and open this screen on each'],
  demo: [
    '这是演示：找到的设备是虚构的，不会发送任何内容，也不会添加任何人。',
    'A demonstration: the device that is found is made up. Nothing is sent, and nobody is added.',
  ],
  searching: ['正在查找附近的设备…', 'Searching for nearby devices…'],
  searchingHint: ['请让对方也打开“添加好友”里的碰一碰', 'Ask the other person to open this under “Add Friend”, too'],
  matchedFound: ['找到附近的设备', 'Nearby device found'],
  sasHint: ['确认两台手机显示相同的数字', 'Check that both phones show the same digits'],
  retry: ['重新查找', 'Scan Again'],
  confirmPair: ['添加为可信好友', 'Add as Trusted Friend'],
} satisfies Rows;
