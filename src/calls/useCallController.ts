import { useApp, useServices } from '../foundation/app';

/** The call of this tab with all that can be done about it. */
export function useCallController() {
  const { calls } = useServices();
  return { callUi: useApp((state) => state.callUi), callMinimized: useApp((state) => state.callMinimized), ...calls };
}
