import { runProgram } from '../../shared/runProgram.ts';

const MAX_OUTPUT_BYTES = 256 * 1024 * 1024;

/**
 * Runs ffmpeg or ffprobe to the end, however long it takes. Throws an error that says why if it fails.
 */
export async function runVideoProgram(
  program: 'ffmpeg' | 'ffprobe',
  args: readonly string[],
): Promise<{ readonly stdout: string; readonly stderr: string }> {
  const { code, stdout, stderr, reason } = await runProgram(program, args, {
    timeoutMs: Infinity,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  });
  if (reason === 'missing') {
    throw new Error(`${program} is needed for this, but isn't installed (the package is ffmpeg).`);
  }
  if (code !== 0) throw new Error(`${program} exited ${code}: ${stderr.slice(-2000)}`);
  return { stdout, stderr };
}
