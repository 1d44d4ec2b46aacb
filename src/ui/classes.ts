/** Joins the names of CSS classes, and skips those that are false or missing: `classes(styles.row, selected && styles.selected)`. */
export const classes = (...names: (string | false | null | undefined)[]): string => names.filter(Boolean).join(' ');
