import type { TextKey } from '../../foundation/texts/catalogs';
import { translate } from '../../foundation/translate';

/**
 * Finds the text for the state of the connection. The state is a code such as "rest", or a sentence in English or Chinese. The first
 * pattern that matches decides.
 */
const CONNECTION_STATUS_LABELS: readonly [status: RegExp, key: TextKey][] = [
  [/^load_fail$|加载失败|请刷新|Failed to load|refresh/i, 'thread.connLoadFail'],
  [/^key_fail$|加密密钥|发布失败|Account sync|sync failed/i, 'thread.connKeyFail'],
  [/^rest$|^bad$|失败|异常|连不上|fail|offline/i, 'thread.connOffline'],
  [/重连|reconnect/i, 'thread.connReconnecting'],
];

/** The text next to the dot that shows the state of the connection; empty while connected. `kind` is the colour of the dot. */
export function connectionStatusLabel(status: string, kind: string): string {
  if (kind === 'ok' || status === 'ok') return '';
  const key = CONNECTION_STATUS_LABELS.find(([pattern]) => pattern.test(status))?.[1];
  const isKnownCause = key === 'thread.connLoadFail' || key === 'thread.connKeyFail';
  return translate(kind === 'bad' && !isKnownCause ? 'thread.connOffline' : (key ?? 'thread.connWaiting'));
}
