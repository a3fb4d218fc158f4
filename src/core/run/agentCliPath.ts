import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

import { unpackedPath } from '../../shared/unpackedPath.ts';

const SDK = '@anthropic-ai/claude-agent-sdk';

/** The platforms for which the agent SDK has a program. */
const PLATFORMS = [
  'darwin-arm64',
  'darwin-x64',
  'linux-x64',
  'linux-arm64',
  'win32-x64',
  'win32-arm64',
];

/**
 * Returns the path of the agent SDK's program, or undefined to let the SDK find it. The search starts
 * from the SDK's own folder, because packages can be nested.
 */
export function resolveAgentCliPath(app: { readonly isPackaged: boolean }): string | undefined {
  const platform = `${process.platform}-${process.arch}`;
  if (!PLATFORMS.includes(platform)) return undefined;
  try {
    const sdk = createRequire(import.meta.url).resolve(SDK);
    const manifest = createRequire(sdk).resolve(`${SDK}-${platform}/package.json`);
    const name = process.platform === 'win32' ? 'claude.exe' : 'claude';
    const path = join(dirname(manifest), name);
    return app.isPackaged ? unpackedPath(path) : path;
  } catch {
    return undefined;
  }
}
