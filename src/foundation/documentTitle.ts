/** The title of the page. Before signing in it describes the app, afterwards it has the app's name and the number of unread messages. */
import { translate } from './translate';

const APP_NAME = 'Tillwick';

/** The number of unread messages in the page's title. Null while nobody is signed in. */
let unreadCount: number | null = null;

export function setTitleUnread(count: number | null): void {
  unreadCount = count;
  applyDocumentTitle();
}

export function applyDocumentTitle(): void {
  if (unreadCount === null) document.title = translate('meta.docTitle');
  else document.title = unreadCount > 0 ? `(${unreadCount}) ${APP_NAME}` : APP_NAME;
}
