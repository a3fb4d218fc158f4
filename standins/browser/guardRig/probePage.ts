/**
 * A page that records what happens to it. `wrote(what)` is always a failure of the guards, and
 * `read(what)` something that the agent needs. The records are also in the document, where an isolated
 * world can see them.
 */
export function probePage(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${title}</title>
<style>
  body { font: 16px sans-serif; margin: 20px }
  .at { position: absolute; left: var(--x); top: var(--y) }
</style>
<script>
  const notes = { writes: [], reads: [] };
  function noteDown(kind, what) {
    notes[kind].push(what);
    document.documentElement.dataset[kind] = JSON.stringify(notes[kind]);
  }
  function wrote(what) { noteDown('writes', what); }
  function read(what) { noteDown('reads', what); }
</script>
</head>
<body>${content}<p hidden>The words of this page are in English, and not in any other language.</p></body>
</html>`;
}

/** Places an element at a fixed position, so that none covers another. */
export const at = (x: number, y: number, more = ''): string =>
  `class="at" style="--x: ${x}px; --y: ${y}px; ${more}"`;
