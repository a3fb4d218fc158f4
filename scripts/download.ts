import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';

import { type Dispatcher, EnvHttpProxyAgent, fetch, type Response } from 'undici';

import { type Env, envText } from '../src/shared/env.ts';

interface PublishedFile {
  readonly url: string;
  readonly bytes: number;
  readonly sha256: string;
}

/** A download fails if nothing arrives for this long. */
const STALL_MS = 30_000;

/**
 * Downloads the file to `path`, where it appears only when it is complete and verified. Rejects if that
 * fails. After a lost connection, the next call continues with what had arrived.
 */
export async function download(
  { url, bytes, sha256 }: PublishedFile,
  path: string,
  onProgress?: (received: number) => void,
): Promise<void> {
  const part = `${path}.part`;
  await mkdir(dirname(path), { recursive: true });
  const file = await open(part, 'a');
  const connection = new AbortController();
  const timer = setTimeout(() => connection.abort(new Error('the connection stalled')), STALL_MS);
  try {
    let { size } = await file.stat();
    if (size < bytes) {
      const reply = await request(url, size, connection.signal);
      if (reply.status !== 206) await file.truncate((size = 0));
      for await (const chunk of reply.body ?? []) {
        timer.refresh();
        size += chunk.length;
        // Whatever this is, the check below refuses it.
        if (size > bytes) break;
        await file.appendFile(chunk);
        onProgress?.(size);
      }
      await file.sync();
    }
  } catch (error) {
    // The disk is full or broken: what else is stored there needs the space more.
    if (error instanceof Error && 'errno' in error) await rm(part, { force: true });
    throw error;
  } finally {
    clearTimeout(timer);
    connection.abort();
    await file.close();
  }
  if ((await sha256Of(part)) !== sha256) {
    await rm(part);
    throw new Error(`${new URL(url).host} sent a different file`);
  }
  await rename(part, path);
}

async function request(url: string, start: number, signal: AbortSignal): Promise<Response> {
  const reply = await fetch(url, {
    dispatcher: npmProxy(process.env),
    headers: { range: `bytes=${start}-`, 'accept-encoding': 'identity' },
    signal,
  });
  const { host, protocol } = new URL(reply.url);
  if (protocol !== new URL(url).protocol) throw new Error(`${host} would send it unencrypted`);
  if (!reply.ok) throw new Error(`${host} answered with status ${reply.status}`);
  return reply;
}

/**
 * Connects through the same proxy as npm: the one in npm's settings, which reach its scripts as variables,
 * or else the one that the environment names.
 */
function npmProxy(env: Env): Dispatcher {
  const httpProxy = envText(env, 'npm_config_proxy');
  const httpsProxy = envText(env, 'npm_config_https_proxy') ?? httpProxy;
  const noProxy = envText(env, 'npm_config_noproxy');
  return new EnvHttpProxyAgent({
    ...(httpProxy && { httpProxy }),
    ...(httpsProxy && { httpsProxy }),
    ...(noProxy && { noProxy }),
  });
}

async function sha256Of(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
  return hash.digest('hex');
}
