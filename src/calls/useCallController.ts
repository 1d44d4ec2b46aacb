import { useApp, useServices } from '../foundation/app';

/** The call of this tab and all actions for it. */
export function useCallController() {
  const { calls } = useServices();
  return { callUi: useApp((state) => state.callUi), callMinimized: useApp((state) => state.callMinimized), ...calls };
}
