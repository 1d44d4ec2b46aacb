/** The page's language tag and title. */
import { getLocale, type Locale, translate } from './translate';

const APP_TITLE = 'Tillwick';

export function applyDocumentLanguage(locale: Locale = getLocale()): void {
  document.documentElement.lang = locale === 'zh' ? 'zh-CN' : 'en';
}

let unreadCount: number | null = null;

/** Signed in, the title is the app's name with the unread messages before it; `null` means signed out. */
export function setTitleUnread(count: number | null): void {
  unreadCount = count;
  applyDocumentTitle();
}

export function applyDocumentTitle(): void {
  if (unreadCount === null) document.title = translate('meta.docTitle');
  else document.title = unreadCount > 0 ? `(${unreadCount}) ${APP_TITLE}` : APP_TITLE;
}
