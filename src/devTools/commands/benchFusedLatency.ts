/*
 * Sends the same recorded window to the local model four times, with and without its screenshot,
 * and prints the time and outcome of each. The window is the first in the dump that has a frame.
 * The two inputs differ only in that frame, so a difference in time can be put down to it.
 */
import type { FusedWindowInput } from '../../agent/asr/perception/fusedRequest.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import { type OpenedDump, openDump } from '../recordings/captureDumpReader.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { localReplay } from '../windowReplay/replayWindow.ts';

await runCommand({
  path: import.meta.filename,
  about: `Times one recorded window on the local model with and without its screenshot, to show what the
screenshot costs. Needs a running llama-server (KELVO_LLAMA_SERVER_URL, or port 8080).`,
  argument: 'DUMP',
  flags: {},
  failure: '[fused-latency] failed:',
  async run(_values, path) {
    if (!path) throw new Error('usage: benchFusedLatency <dump.jsonl>');
    const row = firstFramedRow(openDump(path));
    const frameJpegBase64 = row?.frameJpegBase64;
    if (!row || !frameJpegBase64) throw new Error('no window with a frame in dump');
    const plain: FusedWindowInput = {
      audioWavBase64: row.audioWavBase64,
      windowStartMs: 0,
      names: row.names,
      selfName: row.selfName,
      priorTranscript: row.priorTranscript,
      alreadySurfacedTitles: row.alreadySurfacedTitles,
    };
    const framed = { ...plain, frameJpegBase64 };
    // Four base64 characters carry three bytes: 400,000 characters give 300,000 bytes, shown as
    // 293 KB. Padding is counted too, so the size is approximate.
    const frameKb = Math.round(Math.floor((frameJpegBase64.length * 3) / 4) / 1024);
    console.log(`window: audio_b64=${row.audioWavBase64.length} frame≈${frameKb}KB\n`);

    const failures: string[] = [];
    // The warm-up takes any first-request cost, so that it doesn't count against A. C repeats A to
    // show how much the time varies between equal requests.
    const arms = [
      ['warmup (no frame)', plain],
      ['A) audio + FULL frame', framed],
      ['B) audio ONLY (no frame)', plain],
      ['C) audio + FULL frame (repeat)', framed],
    ] as const;
    // Runs one at a time, since parallel requests would compete for the same server and distort
    // the times.
    for (const [label, input] of arms) {
      const { ms, result, failure } = await localReplay({})(input);
      if (failure !== undefined) failures.push(failure);
      const outcome = result
        ? `utts=${result.utterances.length} detect=${result.detect.detected ? 'YES' : 'no'}`
        : `ERROR ${failure.slice(0, 120)}`;
      console.log(`${label}: ${ms}ms  ${outcome}`);
    }
    // A single failed arm is only printed; the command fails if all four did.
    if (failures.length === arms.length) throw new Error(`nothing was measured (${failures[0]})`);
  },
});

function firstFramedRow(dump: OpenedDump): CaptureDumpRow | undefined {
  for (const window of dump.windows) {
    const row = dump.read(window);
    if (row.frameJpegBase64) return row;
  }
  return undefined;
}
