import { kv } from '../device/kv';
import type { App } from '../foundation/app';
import { sharedClock, sharedNow } from '../foundation/clock';
import type { Feature } from '../foundation/features';
import type { Did, GroupId } from '../foundation/records';
import { openSheet } from '../foundation/sheets';
import { nextMessageId } from '../messaging/messageClock';
import { groupRooms } from './groupRooms';
import { fetchTexts } from './loadTexts';

declare module '../foundation/sheets' {
  interface Sheets {
    newGroup: object;
    groupInfo: { groupId: GroupId };
    addMembers: { groupId: GroupId };
    groupLink: { groupId: GroupId };
    muteMember: { groupId: GroupId; did: Did };
    removeMember: { groupId: GroupId; did: Did };
    groupSecurity: { groupId: GroupId };
    groupNotice: { groupId: GroupId };
  }
}

const fetchServices = () => import('./createGroups');

export const groups = {
  texts: fetchTexts,
  sessionServices: async () => {
    const { createGroups } = await fetchServices();
    return (app: App) =>
      createGroups({ ...app, kv, now: sharedNow, clock: sharedClock, nextMessageId, locks: navigator.locks });
  },
  life: () => fetchServices().then(({ groupsLife }) => groupsLife),
  outbound: (app) => groupRooms(app).outbound,
  inbound: (app) => groupRooms(app).inbound,
  controls: (app) => groupRooms(app).controls,
  sheets: {
    newGroup: () => import('./sheets/NewGroupSheet').then((module) => module.NewGroupSheet),
    groupInfo: () => import('./sheets/GroupInfoSheet').then((module) => module.GroupInfoSheet),
    addMembers: () => import('./sheets/AddMembersSheet').then((module) => module.AddMembersSheet),
    groupLink: () => import('./sheets/GroupLinkSheet').then((module) => module.GroupLinkSheet),
    muteMember: () => import('./sheets/MuteMemberSheet').then((module) => module.MuteMemberSheet),
    removeMember: () => import('./sheets/RemoveMemberSheet').then((module) => module.RemoveMemberSheet),
    groupSecurity: () => import('./sheets/GroupSecuritySheet').then((module) => module.GroupSecuritySheet),
    groupNotice: () => import('./sheets/GroupNoticeModal').then((module) => module.GroupNoticeModal),
  },
  thread: ({ store, services }) => ({
    openGroupInfo: (groupId: GroupId) => openSheet(store, 'groupInfo', { groupId }),
    openGroupNotice: (groupId: GroupId) => openSheet(store, 'groupNotice', { groupId }),
    loadLongGroup: (groupId: GroupId) => void services.groupLogs.decideOnLongLog(groupId, true),
    syncGroupKey: (groupId: GroupId) => void services.groupKeys.handleSyncGroupKey(groupId),
  }),
} satisfies Feature;
