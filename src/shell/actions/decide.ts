import type { AppState, Services, Store } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { changeKeptList, type KeptList } from '../../messaging/contacts/keptLists';

type Deps = { store: Store; services: Pick<Services, 'toast'> };

/** What the user says of other people counts once it is kept. False, and they read why, where there is no room for it. */
export function decide<K extends KeptList>(
  { store, services }: Deps,
  name: K,
  change: (list: AppState[K]) => AppState[K],
): boolean {
  const isKept = changeKeptList(store, name, change);
  if (!isKept) services.toast(translate('common.storageFull'));
  return isKept;
}
