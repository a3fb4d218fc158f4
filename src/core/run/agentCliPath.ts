import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

import { outsideArchive } from '../../shared/outsideArchive.ts';

const SDK = '@anthropic-ai/claude-agent-sdk';

/** The systems that the agent SDK has a program for. */
const PLATFORMS = [
  'darwin-arm64',
  'darwin-x64',
  'linux-x64',
  'linux-arm64',
  'win32-x64',
  'win32-arm64',
];

/**
 * Path of the agent SDK's program, or none, which leaves the search to the SDK. It is looked for from
 * the SDK's place, since packages can lie within each other.
 */
export function resolveAgentCliPath(app: { readonly isPackaged: boolean }): string | undefined {
  const platform = `${process.platform}-${process.arch}`;
  if (!PLATFORMS.includes(platform)) return undefined;
  try {
    const sdk = createRequire(import.meta.url).resolve(SDK);
    const manifest = createRequire(sdk).resolve(`${SDK}-${platform}/package.json`);
    const name = process.platform === 'win32' ? 'claude.exe' : 'claude';
    const path = join(dirname(manifest), name);
    return app.isPackaged ? outsideArchive(path) : path;
  } catch {
    return undefined;
  }
}
