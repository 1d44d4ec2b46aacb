import { type App, useApp, useServices } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import { addTexts } from '../../foundation/texts/catalogs';
import { lazyScreen } from '../../ui';
import './liveRoomState';
import type { liveTexts } from './texts';

declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    live: typeof liveTexts;
  }
}

const LiveRoomPanel = lazyScreen(() => import('./LiveRoomPanel').then((module) => module.LiveRoomPanel));

function LiveRoom() {
  const { messageSender } = useServices();
  const room = useApp((state) => state.liveRoom);
  return room && <LiveRoomPanel room={room} onDispatchStrategy={(text) => void messageSender.handleSend(text)} />;
}

/** Live broadcasts, in which a host speaks to a group. No screen starts one yet. */
export const live = {
  state: () => ({ liveRoom: null }),
  sessionServices: async () => {
    const [{ createLiveRoom }, { liveTexts }] = await Promise.all([import('./createLiveRoom'), import('./texts')]);
    // The service for live broadcasts shows messages to the user even before the broadcasts' panel is loaded, so their translations are
    // added here.
    addTexts({ live: liveTexts });
    return (app: App) => ({ liveRoom: createLiveRoom(app) });
  },
  life: async () => (app: App) => ({ start: () => [app.services.liveRoom.end] }),
  thread: () => ({ Panel: LiveRoom }),
} satisfies Feature;
