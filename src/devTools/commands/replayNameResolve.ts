import { basename } from 'node:path';

import { extractJsonObject } from '../../agent/asr/nameResolution/nameMap.ts';
import {
  createOpenAINameResolve,
  DEFAULT_RESOLVE_MODEL,
} from '../../agent/asr/nameResolution/openaiNameResolve.ts';
import { renderAnonTranscript } from '../../agent/asr/nameResolution/resolveNamesPrompt.ts';
import {
  type NameResolveCompletion,
  resolveSpeakerNames,
} from '../../agent/asr/nameResolution/resolveSpeakerNames.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import { distinctAnonymousLabels, isAnonymousLabel } from '../../data/memory/speakerLabels.ts';
import { envText } from '../../shared/env.ts';
import { errorText } from '../../shared/errors.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: `Has a model name the voices of a recorded meeting that are only labelled "A" or "Speaker 2", using
what the screen showed. Needs an OpenAI key in OPENAI_API_KEY.`,
  flags: {
    dump: { value: 'FILE', help: 'the recorded windows; required' },
    model: { value: 'ID', help: `the model (${DEFAULT_RESOLVE_MODEL})` },
    limit: { value: 'NUMBER', isNumber: true, help: 'number of windows (all)' },
  },
  failure: '[name-resolve] failed:',
  async run({ dump: path, model, ...more }) {
    if (!path) throw new Error('missing --dump <path to <meetingId>.jsonl>');
    const key = envText(process.env, 'OPENAI_API_KEY');
    if (!key) throw new Error('OPENAI_API_KEY is required (BYOK key for the resolution pass)');

    const dump = openDump(path, (later, kept) => later.hasUtterances && !kept.hasUtterances);
    if (dump.windows.length === 0) throw new Error(`${path} has no windows`);
    const windows = dump.windows.toSorted((a, b) => a.startMs - b.startMs);
    const resolvable = windows.filter((window) => {
      if (!window.hasUtterances) return false;
      const { frameJpegBase64, geminiUtterances = [] } = dump.read(window);
      return Boolean(frameJpegBase64) && distinctAnonymousLabels(geminiUtterances).length > 0;
    });
    const limit = readCount(more.limit, '--limit', 0) || Infinity;
    const replayed = resolvable.slice(0, limit);
    const limited = limit < Infinity ? ` — replaying first ${replayed.length}` : '';
    console.log(
      `[name-resolve] ${basename(path)}: ${windows.length} windows, ${resolvable.length} resolvable (frame + anon speaker)${limited} · model=${model ?? DEFAULT_RESOLVE_MODEL}`,
    );

    // Failures are collected here. The pass itself leaves the names unchanged if its call fails, which
    // would look like an answer.
    const ask = createOpenAINameResolve(key, { model });
    const failures: string[] = [];
    const complete: NameResolveCompletion = async (call) => {
      try {
        const reply = await ask(call);
        if (Array.isArray(extractJsonObject(reply)?.['assignments'])) return reply;
        throw new Error('the reply could not be read');
      } catch (error) {
        failures.push(errorText(error));
        throw error;
      }
    };
    let seen = 0;
    let totalResolved = 0;
    const discovered = new Set<string>();
    for (const [index, window] of replayed.entries()) {
      const { geminiUtterances = [], frameJpegBase64, names, selfName } = dump.read(window);
      const labels = distinctAnonymousLabels(geminiUtterances);
      seen += labels.length;
      const failedBefore = failures.length;
      const named = await resolveSpeakerNames(
        { utterances: geminiUtterances, frameJpegBase64, names, selfName },
        { complete },
      );
      const heading = `\n─ window ${index + 1}/${replayed.length} @${window.startMs}ms · roster=[${names.join(', ')}] · anon=[${labels.join(', ')}]`;
      if (failures.length > failedBefore) {
        console.log(`${heading} → FAILED: ${failures.at(-1)}`);
        continue;
      }
      const resolved = labels.filter((label) => {
        const first = geminiUtterances.findIndex(({ speaker }) => speaker.trim() === label);
        return !isAnonymousLabel(named[first]?.speaker ?? '');
      });
      totalResolved += resolved.length;
      for (const { speaker } of named) {
        if (!isAnonymousLabel(speaker)) discovered.add(speaker.trim());
      }
      console.log(`${heading} → resolved=[${resolved.join(', ') || 'none'}]`);
      printLines('before', geminiUtterances);
      if (resolved.length > 0) printLines('after', named);
    }
    console.log(
      `\n[name-resolve] SUMMARY: ${replayed.length} windows · ${totalResolved}/${seen} anon labels resolved · names discovered: ${[...discovered].join(', ') || '(none)'}${failures.length > 0 ? ` · ${failures.length} windows FAILED` : ''}`,
    );
    if (failures.length > 0 && failures.length === replayed.length) {
      throw new Error(`no window was answered (${failures[0]})`);
    }
  },
});

function printLines(label: string, utterances: readonly AsrUtterance[]): void {
  const lines = renderAnonTranscript(utterances).replace(/^/gm, '    ');
  console.log(`  ${label}:\n${lines.trim() === '' ? '' : lines}`);
}
