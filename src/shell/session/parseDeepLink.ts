/** Reads links that open the app on a phone: `halvex://chat/…`, or the web links that open the page on other devices. */
import { handleToDid, isGroupDid, isPersonDid, normalizeDid } from '../../foundation/did';
import { parseUrl } from '../../foundation/parseUrl';
import { type OpeningLink, readMessageId, readOpeningLink } from './openingLink';

const APP_LINK_SCHEME = 'halvex:';

/** Decodes a part of a link. If that fails, returns the text unchanged, because it may contain a percent sign without being encoded. */
function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Returns what the link opens in the app. Null if it opens nothing there. */
export function parseDeepLink(text: string): OpeningLink | null {
  const url = parseUrl(text.trim());
  if (!url) return null;
  const { href, protocol, hostname, pathname, searchParams } = url;
  const isWeb = protocol === 'https:' || protocol === 'http:';
  if (!isWeb && protocol !== APP_LINK_SCHEME) return null;

  const [kind = '', id = ''] = `${isWeb ? '' : hostname}${pathname}`.split('/').filter(Boolean).map(decode);
  const named = (...names: string[]) => id || names.map((name) => searchParams.get(name)).find(Boolean) || '';
  switch (kind.toLowerCase()) {
    case 'chat':
    case 'thread': {
      const did = normalizeDid(named('did', 'targetDid'));
      return isPersonDid(did) ? { kind: 'chat', did, focusMsgId: readMessageId(searchParams) } : null;
    }
    case 'group': {
      const did = normalizeDid(named('id', 'groupId'));
      return isGroupDid(did) ? { kind: 'group', invitation: did } : null;
    }
    case 'invite': {
      const did = handleToDid(named('code'));
      return isPersonDid(did) ? { kind: 'befriend', did } : null;
    }
  }
  return isWeb ? readOpeningLink(href) : null;
}
