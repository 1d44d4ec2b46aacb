import { expect, test } from 'vitest';
import { encodeTypingControl } from './controlMessage';
import { messageContent } from './messageContent';
import { encodeRichMessage } from './messageEnvelope';
import { encodeCardBody } from './structuredBody';

test('a message is recognised as text, attachment, card or signal, and is parsed only once', () => {
  const card = { text: encodeRichMessage({ body: encodeCardBody({ did: 'did:quor:a', nickname: 'Al' }), id: 5 }) };
  expect(messageContent(card)).toMatchObject({ id: 5, card: { nickname: 'Al' } });
  expect(messageContent(card)).toBe(messageContent(card));
  const upload = { text: '{"type":"pending_media_v1","id":5,"state":"queued"}' };
  expect(messageContent(upload)).toMatchObject({ pendingMedia: { state: 'queued', name: '' } });
  expect(messageContent({ text: encodeTypingControl(true) }).control).toEqual({ kind: 'typing', active: true });
  expect(messageContent({ text: 'hi' })).toEqual({ body: 'hi' });
});
