import { corpusRoot, findBundle } from '../../data/recording/corpusBundle.ts';
import { listBundles, repairBundle, type RepairStats } from '../recordings/repairEntries.ts';
import { runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: `Corrects which lines of recorded transcripts are the engineer's, where only the speaker's name can
tell. Only shows the changes, unless you add --apply.`,
  flags: {
    self: { value: 'NAME', help: 'the engineer’s name; required' },
    corpus: { value: 'BUNDLE', help: 'repair this recorded meeting' },
    all: { help: 'repair all recorded meetings' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
    apply: { help: 'write the changes' },
  },
  failure: '[repair]',
  async run({ self, corpus, all, apply, root = corpusRoot() }) {
    // Without a name, every line would go to the others.
    if (!self?.trim() || (!corpus && !all)) {
      throw new Error('usage: --self <name> (--all | --corpus <mtg-id>) [--root <dir>] [--apply]');
    }
    if (corpus) findBundle(corpus, root);
    const bundles = corpus ? [corpus] : await listBundles(root);
    const mode = apply ? 'APPLY' : 'DRY RUN';
    console.log(`${mode} · self="${self}" · ${bundles.length} bundle(s) under ${root}\n`);
    let changed = 0;
    for (const id of bundles) {
      const stats = await repairBundle(id, self, root, apply);
      changed += stats.changed;
      console.log(`${id}\n${tableOf(stats)}\n`);
    }
    console.log(
      apply
        ? `WROTE ${changed} row(s).`
        : `would change ${changed} row(s). Re-run with --apply once the table above reads correctly.`,
    );
  },
});

function tableOf(stats: RepairStats): string {
  const { scanned, changed, selfBefore, selfAfter, skippedMeasured, skippedNoName } = stats;
  const decisions = Object.entries(stats.decisions)
    .map(([name, channel]) => `${channel === 1 ? 'SELF ' : 'other'} ${name}`)
    .toSorted();
  return [
    `  rows=${scanned} changed=${changed} self ${selfBefore}→${selfAfter} · left alone: ${skippedMeasured} measured, ${skippedNoName} unnamed`,
    ...(decisions.length > 0 ? decisions : ['(no named rows)']).map((line) => `      ${line}`),
  ].join('\n');
}
