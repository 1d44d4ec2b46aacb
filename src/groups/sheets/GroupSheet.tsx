/**
 * The component for sheets in which the user creates or changes a group. An error message stays visible at the top while the sheet is
 * scrolled.
 */
import { createContext, useContext, useMemo, useRef, useState } from 'react';
import { type HapticKind, Haptics } from '../../device/haptics';
import { errorMessageFor } from '../../foundation/errorMessageFor';
import type { TextKey } from '../../foundation/texts/catalogs';
import { BottomSheet, type BottomSheetProps } from '../../ui';
import styles from './GroupSheet.module.css';

const ReportContext = createContext<(problem: string | null) => void>(() => {});

export function GroupSheet({ children, flush, ...sheet }: BottomSheetProps) {
  const [problem, report] = useState<string | null>(null);
  return (
    <ReportContext value={report}>
      <BottomSheet {...sheet} flush>
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
        {flush ? children : <div className={styles.padded}>{children}</div>}
      </BottomSheet>
    </ReportContext>
  );
}

/**
 * Returns whether a change of the group is running, and a function that runs one. Taps are ignored while a change is running. The function
 * resolves with whether the change worked. If not, the sheet shows the error's own text, or the text `fallback`.
 */
export function useChange(fallback: TextKey) {
  const report = useContext(ReportContext);
  const isRunning = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const run = useMemo(
    () =>
      async (change: () => Promise<unknown>, haptic: HapticKind = 'medium'): Promise<boolean> => {
        if (isRunning.current) return false;
        isRunning.current = true;
        setBusy(true);
        report(null);
        try {
          await change();
          Haptics.trigger(haptic);
          return true;
        } catch (error) {
          report(errorMessageFor(error, fallback));
          return false;
        } finally {
          isRunning.current = false;
          setBusy(false);
        }
      },
    [report, fallback],
  );
  return [isBusy, run] as const;
}
