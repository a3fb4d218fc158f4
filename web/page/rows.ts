/**
 * Shows rows as elements of a list. Only those that have changed are redrawn, so that a long list stays
 * fast, and text that is being read, selected or focused stays unchanged.
 */
export function createRows<Row>(
  list: HTMLElement,
  draw: (row: Row) => HTMLElement,
): (rows: readonly Row[]) => void {
  let shown: readonly string[] = [];
  return (rows) => {
    const keys = rows.map((row) => JSON.stringify(row));
    const most = Math.min(keys.length, shown.length);
    let before = 0;
    while (before < most && keys[before] === shown[before]) before += 1;
    let after = 0;
    while (after < most - before && keys.at(-1 - after) === shown.at(-1 - after)) after += 1;

    const gone = [...list.children].slice(before, shown.length - after);
    const next = list.children[shown.length - after] ?? null;
    const added = document.createDocumentFragment();
    added.append(...rows.slice(before, rows.length - after).map(draw));
    for (const element of gone) element.remove();
    list.insertBefore(added, next);
    shown = keys;
  };
}
