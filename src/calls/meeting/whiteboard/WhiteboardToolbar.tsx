/*
 * Shows the controls for the tool, color and line width, and the buttons that clear or send the
 * drawing. It keeps no state of its own: the current choice comes in through `tools`, and a click
 * passes only the changed field to `onSelect`. The parent merges that field into the others and
 * renders the toolbar again.
 */
import { useT } from '../../../foundation/LocaleProvider';
import { Button, SegmentedControl, sideways } from '../../../ui';
import styles from './WhiteboardToolbar.module.css';
import { WHITEBOARD_TOOLS, type WhiteboardTool } from './whiteboardMessage';

/**
 * Maps the color stored in a stroke to the end of its translation key, so '#3b82f6' is named by
 * `whiteboard.blue`. Keys need six hex digits, because `needsOutline` gives no outline to colors
 * in another form.
 */
export const WHITEBOARD_PALETTE = {
  '#111827': 'black',
  '#ffffff': 'white',
  '#3b82f6': 'blue',
  '#10b981': 'green',
  '#f59e0b': 'orange',
  '#ef4444': 'red',
  '#a855f7': 'purple',
} as const;
type Color = keyof typeof WHITEBOARD_PALETTE;
/**
 * These are strings because each is both the value and the label of a segment. The parent turns
 * '4' into the number 4 before drawing.
 */
const WHITEBOARD_LINE_WIDTH_CHOICES = ['2', '4', '8'] as const;

/** The tool, color and line width for the next strokes. */
export type Tools = {
  tool: WhiteboardTool;
  color: Color;
  width: (typeof WHITEBOARD_LINE_WIDTH_CHOICES)[number];
};

type Props = {
  tools: Tools;
  onSelect(changed: Partial<Tools>): void;
  /**
   * Called at once on a click. The parent asks for confirmation.
   */
  onClear(): void;
  /** Sends the drawing to the chat. Null while the drawing is being sent. */
  onExport: (() => void) | null;
};

/** The label of a tool: an icon and a name. On a phone there is only space for the icon. */
function ToolLabel({ text }: { text: string }) {
  // The translation must be an icon, a space and one word, since anything after a second space is
  // dropped.
  const [sign, name] = text.split(' ');
  return (
    <span title={name}>
      <span aria-hidden="true">{sign}</span> <span className={styles.name}>{name}</span>
    </span>
  );
}

/**
 * While `onExport` is null the send button is disabled, so a second click cannot send the drawing
 * twice.
 */
export function WhiteboardToolbar({ tools, onSelect, onClear, onExport }: Props) {
  const t = useT();
  return (
    <div {...sideways} className={styles.bar}>
      <div className={styles.tools}>
        <SegmentedControl
          label={t('whiteboard.tool')}
          options={WHITEBOARD_TOOLS.map((value) => ({ value, label: <ToolLabel text={t(`whiteboard.${value}`)} /> }))}
          value={tools.tool}
          onChange={(tool) => onSelect({ tool })}
        />
      </div>
      <div className={styles.colors}>
        <SegmentedControl
          label={t('whiteboard.color')}
          options={(Object.keys(WHITEBOARD_PALETTE) as Color[]).map((value) => {
            const name = t(`whiteboard.${WHITEBOARD_PALETTE[value]}`);
            const style = { background: value };
            return {
              value,
              label: <span className={styles.swatch} style={style} role="img" aria-label={name} title={name} />,
            };
          })}
          value={tools.color}
          onChange={(color) => onSelect({ color })}
        />
      </div>
      <div className={styles.widths}>
        <span aria-hidden="true">{t('whiteboard.width')}</span>
        <SegmentedControl
          label={t('whiteboard.width')}
          options={WHITEBOARD_LINE_WIDTH_CHOICES.map((value) => ({ value, label: value }))}
          value={tools.width}
          onChange={(width) => onSelect({ width })}
        />
      </div>
      <div className={styles.actions}>
        <Button small onClick={onClear}>
          {t('whiteboard.clear')}
        </Button>
        <Button small variant="primary" disabled={!onExport} onClick={onExport ?? undefined}>
          {t('whiteboard.send')}
        </Button>
      </div>
    </div>
  );
}
