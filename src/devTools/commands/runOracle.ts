/*
 * Has a model mark the moments of one recorded meeting that deserved a card, and saves them in the
 * meeting's bundle. The model and the folder are settled first; then the metadata and the
 * transcript are read, annotated and written.
 */
import { findBundle, readMeta, readTranscript } from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { annotateCorpus, resolveOracle } from '../pacedReplay/oracle.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';

await runCommand({
  path: import.meta.filename,
  about: `Has a strong model find the moments of a recorded meeting in which a card would have helped.
runReplay scores cards by them. Needs a key in ANTHROPIC_API_KEY or GOOGLE_API_KEY.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
  },
  failure: '[oracle] failed:',
  async run({ corpus, root }) {
    if (!corpus) throw new Error('usage: runOracle --corpus <meetingId> [--root <dir>]');
    const { complete, model, provider } = resolveOracle();
    const { dir, oracleJson } = findBundle(corpus, root);
    // Checked before the model is called, so a folder that can't be written doesn't cost a paid
    // annotation.
    assertWritableFolder(dir);
    console.log(`[oracle] annotating corpus "${corpus}" with ${provider}:${model}`);
    // The two reads don't depend on each other, so they run side by side. If either fails, no
    // model is called.
    const [meta, transcript] = await Promise.all([
      readMeta(corpus, root),
      readTranscript(corpus, root),
    ]);
    const annotation = await annotateCorpus(meta, transcript, complete, model);
    await writeJsonFile(oracleJson, annotation);
    console.log(`[oracle] wrote ${annotation.moments.length} surfaceable moments to oracle.json`);
  },
});
