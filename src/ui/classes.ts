/** Joins class names and leaves out what is not wanted: `classes(styles.row, selected && styles.selected)`. */
export const classes = (...names: (string | false | null | undefined)[]): string => names.filter(Boolean).join(' ');
