import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ChatMessage } from '../../foundation/records';
import type { TextKey } from '../../foundation/texts/catalogs';
import { setLocale, translate } from '../../foundation/translate';
import {
  encodeCallLogControl,
  encodePeerOfflineControl,
  encodeSessionNoticeControl,
} from '../../protocol/controls/localNotices';
import { encodeExpireControl, encodeTypingControl } from '../../protocol/controls/messageControls';
import { serializePendingMedia } from '../../protocol/media';
import { encodeRichMessage } from '../../protocol/messageEnvelope';
import { BEA, ME, message, person, T } from '../testing/fixtures';
import { connectionStatusLabel } from './connectionStatusLabel';
import { messagePreviewText } from './messagePreviewText';
import { systemMessageText } from './systemMessageText';
import { chatListTimeLabel, clockTimeLabel, dayDividerLabel, momentLabel } from './timeLabels';

beforeEach(() => setLocale('en'));
afterEach(() => setLocale('en'));

const reader = { contacts: [person(BEA, 'Bea')], me: { did: ME, nickname: 'Me', createdAt: 0 } };
const system = { isSystem: true, isSelf: false };

test('notices are shown as sentences, and signals that are never shown, such as typing, have no text', () => {
  const cases: [text: string, more: Partial<ChatMessage>, sentence: string | undefined][] = [
    [encodeExpireControl(0), {}, translate('expire.offPeer')],
    [encodeSessionNoticeControl('auto'), {}, translate('groupErr.sessionRebuiltAuto')],
    [encodePeerOfflineControl('Bea'), {}, translate('groupSys.peerOfflineQueued', { name: 'Bea' })],
    [
      encodeCallLogControl({ reason: 'ended_dur', mode: 'video', durMs: 3_725_000 }),
      {},
      translate('call.endedDur', { kind: translate('call.kindVideo'), dur: '62:05' }),
    ],
    [encodeCallLogControl({ reason: 'failed', err: 'no camera' }), {}, 'no camera'],
    [encodeTypingControl(true), {}, undefined],
    [' hello ', {}, 'hello'],
    [' ', {}, undefined],
  ];
  for (const [text, more, sentence] of cases)
    expect(systemMessageText(message(T, text, { ...system, ...more }), reader), text).toBe(sentence);
});

test('each kind of message has a preview in one line', () => {
  const media = (mime: string, name = '') =>
    JSON.stringify({ type: 'media_v1', cid: 'c', key: 'k', iv: 'i', mime, name });
  const manifest = { fileName: 'report.pdf', fileSize: 3 * 1_048_576 };
  const card = (body: object) => JSON.stringify(body);
  const cases: [text: string, preview: string][] = [
    [encodeRichMessage({ body: ' hi ', id: T }), ' hi '],
    [encodeRichMessage({ body: media('image/png'), id: T }), translate('msg.photo')],
    [media('application/pdf', 'a.pdf'), translate('msg.file', { name: 'a.pdf' })],
    [media('text/plain'), translate('msg.file', { name: translate('msg.fileGeneric') })],
    [
      serializePendingMedia({
        type: 'pending_media_v1',
        id: T,
        mime: 'audio/webm',
        size: 1,
        name: 'x',
        state: 'queued',
      }),
      translate('msg.voice'),
    ],
    [card({ type: 'card_v1', did: BEA, nickname: BEA }), translate('msg.card', { name: 'User bbbbbb', did: BEA })],
    [card({ type: 'location_v1', lat: 1.5, lon: -2 }), translate('msg.location', { label: '1.5,-2' })],
    [card({ type: 'p2p_file_offer_v1', manifest }), '[Direct file] report.pdf (3.0MB)'],
    [card({ type: 'alpha_strategy_v1', symbol: 'btc' }), '🚀 [Strategy] BTC (long)'],
  ];
  for (const [text, preview] of cases) expect(messagePreviewText(message(T, text), reader), text).toBe(preview);
  expect(messagePreviewText(message(T, 'x', { recalled: true }), reader)).toBe(translate('msg.recalled'));
  expect(messagePreviewText(message(T, encodeTypingControl(true), system), reader)).toBe('');
});

test('"Today" and "Yesterday" follow the calendar, not the last 24 hours', () => {
  const at = (...[month, ...rest]: number[]) => new Date(2026, month! - 1, ...(rest as [number])).getTime();
  const now = at(3, 12, 0, 1);
  const cases: [ms: number, divider: string, list: string][] = [
    [at(3, 12, 0, 0), 'Today', '12:00 AM'],
    [at(3, 11, 23, 59), 'Yesterday', 'Yesterday'],
    [at(3, 9, 12), 'Mon', '3/9'],
    [at(3, 5, 12), 'Mar 5', '3/5'],
    [new Date(2025, 11, 31, 12).getTime(), 'Dec 31, 2025', '2025/12/31'],
  ];
  for (const [ms, divider, list] of cases) {
    expect(dayDividerLabel(ms, now)).toBe(divider);
    expect(chatListTimeLabel(ms, now)).toBe(list);
  }
  expect(dayDividerLabel(0, now)).toBe('');
  expect(chatListTimeLabel(now, now)).toBe(clockTimeLabel(now));
  const noon = new Date(2026, 11, 29, 12, 5).getTime();
  expect(momentLabel(noon, noon + 86_400_000)).toBe('Yesterday 12:05 PM');
});

test('the text next to the dot for the connection says what is wrong', () => {
  const cases: [status: string, kind: string, key: TextKey | null][] = [
    ['wait', 'ok', null],
    ['load_fail', 'wait', 'thread.connLoadFail'],
    ['Failed to load', 'bad', 'thread.connLoadFail'],
    ['key_fail', 'bad', 'thread.connKeyFail'],
    ['reconnect', 'bad', 'thread.connOffline'],
    ['reconnect', 'wait', 'thread.connReconnecting'],
    ['wait', 'wait', 'thread.connWaiting'],
  ];
  for (const [status, kind, key] of cases)
    expect(connectionStatusLabel(status, kind), status).toBe(key ? translate(key) : '');
});
