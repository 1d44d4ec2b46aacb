import { Activity, type ComponentType } from 'react';
import { useApp, useStore } from '../foundation/app';
import { closeSheet, isSheetVisible, markSheetBegun, type OpenSheet, type SheetName } from '../foundation/sheets';
import { lazyScreen } from '../ui';
import { type EverySheet, features } from './features';
import { selectIsLocked } from './state/selectIsLocked';
import { withTexts } from './withTexts';

type Sheet = ComponentType<{ onClose(): void }>;

/** All sheets of the app. Each is loaded on demand, together with the texts of its feature. */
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

/** Sheets that open without a tap. They wait until the app is unlocked, and until a new user has seen the introduction. */
const SELF_OPENING_SHEETS: ReadonlySet<SheetName> = new Set([
  'friendRequests',
  'invitation',
  'pushOffer',
  'backupNudge',
]);

/** Draws all open sheets. Each one loads its own code, so a slow one delays no other. */
export function SheetHost() {
  const open = useApp((state) => state.openSheets);
  const isLocked = useApp(selectIsLocked);
  const isBusy = isLocked || open.some(({ name }) => name === 'onboarding');
  // While another sheet is open, such as the one with the recovery phrase, do not ask about notifications: that would hide the other sheet
  // from screen readers.
  const isBesideOther = useApp((state) =>
    state.openSheets.some((sheet) => sheet.name !== 'pushOffer' && isSheetVisible(state, sheet)),
  );
  return open
    .filter(({ name }) => !isBusy || !SELF_OPENING_SHEETS.has(name))
    .filter(({ name }) => !isBesideOther || name !== 'pushOffer')
    .map((sheet) => <Slot key={sheet.id} sheet={sheet} />);
}

function Slot({ sheet }: { sheet: OpenSheet }) {
  const store = useStore();
  const isShown = useApp((state) => isSheetVisible(state, sheet));
  const Sheet = sheets.get(sheet.name);
  const note = () => markSheetBegun(store, sheet);
  return (
    Sheet && (
      <Activity mode={isShown ? 'visible' : 'hidden'}>
        {/* Notes that the user has typed or ticked something in a sheet. Such a sheet is only hidden when the user goes to another chat
            or tab, and appears again when they return. */}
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
