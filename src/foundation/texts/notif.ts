import type { Rows } from './rows';

/** Notifications, which never say who wrote or what. The service worker imports this file directly. */
export const notif = {
  newMessage: ['你有一条新消息', 'You have a new message'],
  videoCall: ['📹 收到视频通话邀请...', '📹 Incoming video call...'],
  voiceCall: ['📞 收到语音通话邀请...', '📞 Incoming voice call...'],
  call: ['📞 收到通话邀请...', '📞 Incoming call...'],
  /** The notification of every call, even of a video call, if the user wants notifications to tell as little as possible. */
  anyCall: ['收到语音通话邀请', 'You have an incoming audio call'],
  accept: ['📞 接听', '📞 Accept'],
  decline: ['挂断', 'Decline'],
} satisfies Rows;
