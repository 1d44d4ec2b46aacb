import type { Rows } from './rows';

/** Texts for red packets (presents of money): their bubble, and who has opened one. */
export const redPacket = {
  title: ['红包', 'Red packet'],
  bubbleLucky: ['拼手气红包', 'Lucky red packet'],
  bubbleNormal: ['普通红包', 'Red packet'],
  bubbleExclusive: ['给 {target} 的专属红包', 'Red packet for {target}'],
  sysClaimedByMe: ['你领取了 {sender} 的红包', "You claimed {sender}'s red packet"],
  sysClaimedMine: ['{claimer} 领取了你的红包', '{claimer} claimed your red packet'],
  sysClaimedOther: ['{claimer} 领取了 {sender} 的红包', "{claimer} claimed {sender}'s red packet"],
} satisfies Rows;
