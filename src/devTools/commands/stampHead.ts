/*
 * Reads recorded cases from one file, puts the same constant head on them and writes the result to
 * another. The two paths are checked before anything is read, so a missing flag costs nothing. The
 * summary at the end mixes a count from the input with sizes from the constant.
 */
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { readGatherCases } from '../gather/gatherCases.ts';
import { REPRESENTATIVE_HEAD, stampHeadOnCases } from '../gather/representativeHead.ts';
import { runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: `Gives recorded cases the long beginning that a large organisation's prompts have, so that runCacheAb
has something to cache. Calls no model.`,
  flags: {
    cases: { value: 'FILE', help: 'the recorded cases; required' },
    out: { value: 'FILE', help: 'file for the new cases; required' },
  },
  failure: '[stamp-head] failed:',
  async run({ cases: file, out }) {
    // The test is for truthiness, so an empty value is refused like a missing flag.
    if (!file) throw new Error('missing --cases <gatherCases.json>');
    if (!out) throw new Error('missing --out <gatherCases-withhead.json>');
    const cases = await readGatherCases(file);
    const stamped = stampHeadOnCases(cases, REPRESENTATIVE_HEAD);
    await writeJsonFile(out, stamped);
    // The printed sizes are read from the constant and not from the stamped cases, so they are the
    // same for whatever file was given.
    const { discoveredContext, architectureMap } = REPRESENTATIVE_HEAD;
    const { repos, jiraProjects, confluenceSpaces } = discoveredContext;
    console.log(
      [
        `[stamp-head] ${cases.length} cases stamped with the representative head`,
        `  repos ${repos.length} · jira ${jiraProjects.length} · spaces ${confluenceSpaces.length} · archMap ${architectureMap.length} chars`,
        `  → ${out}`,
        '  (system prompt + tools + this head is the cached prefix; runCacheAb reports the actual cachedPrefixTokens vs the 4,096 floor)',
      ].join('\n'),
    );
  },
});
