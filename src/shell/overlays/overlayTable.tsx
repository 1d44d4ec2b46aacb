/**
 * Every sheet of the app, in the order in which they lie above one another when they open together. Each belongs to one field
 * of the state: what stands there opens the sheet and is what the sheet is about, for as long as it is open.
 */
import type { ComponentType } from 'react';
import { lazyScreen } from '../lazyScreen';
import type { ViewState } from '../state/viewState';

type OnClose = { onClose(): void };

export type Overlay = {
  key: keyof ViewState;
  Sheet: ComponentType<{ target: unknown } & OnClose>;
  preload(): Promise<unknown>;
};

/** `toProps` turns what the field holds into what the sheet asks for. */
function overlay<K extends keyof ViewState, P extends object>(
  key: K,
  load: () => Promise<ComponentType<P & OnClose>>,
  toProps: (target: NonNullable<ViewState[K]>) => P,
): Overlay {
  const Screen = lazyScreen<P & OnClose>(load);
  return {
    key,
    preload: Screen.preload,
    Sheet: ({ target, onClose }) => <Screen {...toProps(target as NonNullable<ViewState[K]>)} onClose={onClose} />,
  };
}

const none = () => ({});

export const overlayTable: readonly Overlay[] = [
  overlay(
    'messageMenu',
    () => import('../../thread/sheets/MessageActionSheet').then((module) => module.MessageActionSheet),
    (menu) => ({ menu }),
  ),
  overlay(
    'forwardPick',
    () => import('../../thread/sheets/ForwardPickerSheet').then((module) => module.ForwardPickerSheet),
    (pick) => ({ pick }),
  ),
  overlay(
    'showRemarkFor',
    () => import('../../thread/sheets/ContactRemarkSheet').then((module) => module.ContactRemarkSheet),
    (did) => ({ did }),
  ),
  overlay(
    'sessionMenuDid',
    () => import('./SessionMenuSheet').then((module) => module.SessionMenuSheet),
    (did) => ({ did }),
  ),
  overlay(
    'showExpireFor',
    () => import('./ExpireTimerSheet').then((module) => module.ExpireTimerSheet),
    (did) => ({ did }),
  ),
  overlay(
    'showSafetyFor',
    () => import('../../safety/SafetyNumberSheet').then((module) => module.SafetyNumberSheet),
    (did) => ({ did }),
  ),
  overlay('showAddFriend', () => import('../friends/AddFriendSheet').then((module) => module.AddFriendSheet), none),
  overlay(
    'showFriendReqs',
    () => import('../friends/FriendRequestsSheet').then((module) => module.FriendRequestsSheet),
    none,
  ),
];
