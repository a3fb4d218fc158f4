/*
 * Joins two sources into one page: the geometry file tells which renames nobody has judged, and
 * the located recording supplies the audio for their clips. The finished page is held in memory as
 * one text and then takes the place of the output file.
 */
import { replaceFile } from '../../shared/settingsFile.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { replayFolder } from '../voices/corpusFacts.ts';
import { GEOMETRY_FLAG, readGeometryFile } from '../voices/geometryFile.ts';
import { locateRecording } from '../voices/recording.ts';
import { renderRenameCheck, unjudgedRenames } from '../voices/renameCheckPage.ts';

await runCommand({
  path: import.meta.filename,
  about: `Writes a page with clips of the lines where a known voice contradicts the name and nobody labelled
the speaker. The page contains people's voices: don't share it.`,
  flags: {
    dir: { value: 'FOLDER', help: "the recording's folder (the reference recording)" },
    geo: GEOMETRY_FLAG,
    out: { value: 'FILE', help: `the page (${replayFolder('earcheck_unverified.html')})` },
  },
  mayLackValues: true,
  failure: '[earcheckUnverified]',
  async run({ dir, geo, ...more }) {
    const cards = unjudgedRenames(await readGeometryFile(geo));
    const { bundle, root } = await locateRecording(dir);
    const page = renderRenameCheck(cards, await readWav(bundle, root));
    const out = more.out || replayFolder('earcheck_unverified.html');
    await replaceFile(out, page);
    // A span can occur in several reps, so the two numbers differ: two cards with 3 and 1 reps are
    // 2 spans and 4 instances.
    const instances = cards.reduce((sum, { reps }) => sum + reps.length, 0);
    // The size is counted in bytes, because characters outside ASCII take more than one in UTF-8.
    const megabytes = (Buffer.byteLength(page) / 1e6).toFixed(1);
    console.log(
      `wrote ${out}  —  ${cards.length} distinct spans, ${instances} rep-instances, ${megabytes} MB`,
    );
  },
});
