import type { AppState, Services, Store } from '../../foundation/app';
import { translate } from '../../foundation/translate';
import { changeKeptList, type KeptList } from '../../messaging/contacts/keptLists';

type Deps = { store: Store; services: Pick<Services, 'toast'> };

/** Stores a decision about other people, such as blocking. If the storage is full, tells the user and returns false. */
export function decide<K extends KeptList>(
  { store, services }: Deps,
  name: K,
  change: (list: AppState[K]) => AppState[K],
): boolean {
  const isKept = changeKeptList(store, name, change);
  if (!isKept) services.toast(translate('common.storageFull'));
  return isKept;
}
