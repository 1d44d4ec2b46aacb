import { useApp, useStore } from '../foundation/app';
import { Toast } from '../ui';

/** The short notice about what has just happened, with at most one button. */
export function AppToast() {
  const store = useStore();
  const toast = useApp((state) => state.appToast);
  const action = toast?.action && {
    label: toast.action.label,
    onPress() {
      store.set('appToast', null);
      toast.action?.onPress();
    },
  };
  return <Toast text={toast?.text ?? null} action={action} />;
}
