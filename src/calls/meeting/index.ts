import type { App } from '../../foundation/app';
import type { Feature } from '../../foundation/features';
import { addTexts } from '../../foundation/texts/catalogs';
import { MeetingBanner } from './MeetingBanner';
import { emptyMeetingState } from './meetingState';
import type { meetingTexts } from './texts';

declare module '../../foundation/sheets' {
  interface Sheets {
    /** The meeting that there is, for as long as it lasts. */
    meeting: object;
  }
}
declare module '../../foundation/texts/catalogs' {
  interface FeatureTexts {
    meeting: typeof meetingTexts;
  }
}

const fetchTexts = () => import('./texts').then(({ meetingTexts }) => ({ meeting: meetingTexts }));

/** Up to five members of a group hear and see each other. */
export const meetings = {
  state: () => emptyMeetingState,
  texts: fetchTexts,
  sessionServices: async () => {
    const [{ createMeetings }, texts] = await Promise.all([import('./createMeetings'), fetchTexts()]);
    // It speaks to the user before its screen is there.
    addTexts(texts);
    return (app: App) => ({ meetings: createMeetings(app) });
  },
  thread: () => ({ Banners: MeetingBanner }),
} satisfies Feature;
