import type { App } from '../foundation/app';
import type { ExtensionPoints } from '../foundation/features';

type GroupRooms = Pick<ExtensionPoints, 'outbound' | 'inbound'> & {
  controls: Required<Pick<ExtensionPoints['controls'], 'link_over'>>;
};

/** What the services that send and receive messages need from the services for groups. */
export const groupRooms = ({ services }: Pick<App, 'services'>): GroupRooms => ({
  outbound: {
    knowsGroup: (groupId) => services.groupLogs.hasRead(groupId),
    groups: {
      buildGroupFanout: (...text) => services.groupKeys.buildGroupFanout(...text),
      sendAgain: (...texts) => services.groupKeys.sendAgain(...texts),
      flushSenderKeys: (did) => services.groupKeys.flushSenderKeys(did),
      askAgain: (did) => services.groupKeys.askAgain(did),
      drainDecryptRetries: () => services.groupKeys.drainDecryptRetries(),
    },
  },
  controls: { link_over: ({ groupId, isFull }) => services.groupLogs.failJoinRequest(groupId, isFull) },
  inbound: {
    groupFanout: (...delivery) => services.groupKeys.takeFanout(...delivery),
    groupPayload: (...payload) => services.groupKeys.takePayload(...payload),
  },
});
