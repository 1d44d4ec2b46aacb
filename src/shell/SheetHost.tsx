import { Activity, type ComponentType } from 'react';
import { useApp, useStore } from '../foundation/app';
import { closeSheet, isHere, markBegun, type OpenSheet, type SheetName } from '../foundation/sheets';
import { lazyScreen } from '../ui';
import { type EverySheet, features } from './features';
import { selectIsLocked } from './state/selectIsLocked';
import { withTexts } from './withTexts';

type Sheet = ComponentType<{ onClose(): void }>;

/** Every sheet of the app, each in a file of its own that comes with the texts of its feature. */
const sheets = new Map(
  features.flatMap((feature) =>
    Object.entries(feature.sheets ?? {}).map(([name, load]) => {
      const screen = lazyScreen(() => withTexts(feature, load as () => Promise<Sheet>));
      return [name as SheetName, screen] as const;
    }),
  ),
);

export const sheetScreens = [...sheets.values()];
export const sheetScreen = (name: keyof EverySheet) => sheets.get(name)!;

/** They open by themselves, and wait until somebody new was shown around, and behind the lock. */
const PATIENT_SHEETS: ReadonlySet<SheetName> = new Set(['friendRequests', 'invitation', 'pushOffer', 'backupNudge']);

/** Draws whatever is open. Each sheet waits for its file by itself, so a slow one hides no other. */
export function SheetHost() {
  const open = useApp((state) => state.openSheets);
  const isLocked = useApp(selectIsLocked);
  const isBusy = isLocked || open.some(({ name }) => name === 'onboarding');
  // The question about notifications would hide another sheet, such as that of the recovery words, from screen readers.
  const isBesideOther = useApp((state) =>
    state.openSheets.some((sheet) => sheet.name !== 'pushOffer' && isHere(state, sheet)),
  );
  return open
    .filter(({ name }) => !isBusy || !PATIENT_SHEETS.has(name))
    .filter(({ name }) => !isBesideOther || name !== 'pushOffer')
    .map((sheet) => <Slot key={sheet.id} sheet={sheet} />);
}

function Slot({ sheet }: { sheet: OpenSheet }) {
  const store = useStore();
  const isShown = useApp((state) => isHere(state, sheet));
  const Sheet = sheets.get(sheet.name);
  const note = () => markBegun(store, sheet);
  return (
    Sheet && (
      <Activity mode={isShown ? 'visible' : 'hidden'}>
        {/* Wherever the sheet is drawn, what is typed and ticked in it is heard here. */}
        <div
          style={{ display: 'contents' }}
          onInput={note}
          onClickCapture={({ target }) => (target as Element).closest('[role=checkbox], [role=radio]') && note()}
        >
          <Sheet {...sheet.about} onClose={() => closeSheet(store, sheet)} />
        </div>
      </Activity>
    )
  );
}
