/*
 * Puts together a loopback HTTP server from a health route and four groups of routes, for
 * repositories, search, files and git. The groups get their services from one shared Repositories
 * object, and requests are limited by the list of web app origins handed to the server.
 */
import {
  createLoopbackServer,
  jsonReply,
  type LoopbackRoute,
  type LoopbackServer,
} from '../../shared/loopbackServer.ts';
import { WEB_APP_ORIGINS } from '../../trust/webAppOrigins.ts';
import type { FolderPicker } from './folderPicker.ts';
import type { Repositories } from './repositories.ts';
import { fileRoutes } from './routes/fileRoutes.ts';
import { gitRoutes } from './routes/gitRoutes.ts';
import { repoRoutes } from './routes/repoRoutes.ts';
import { searchRoutes } from './routes/searchRoutes.ts';
import { DEFAULT_SETTINGS } from './services/repoConfig.ts';

interface LocalRepoServerOptions {
  readonly repositories: Repositories;
  readonly pickFolder: FolderPicker;
  /** The version of the program. */
  readonly version: string;
  /**
   * Milliseconds, as from Date.now. A fixed clock passed here makes uptime and timestamp
   * predictable.
   */
  readonly now?: () => number;
}

/**
 * Serves the connected repositories over HTTP, for the web app in a browser and for programs on this
 * machine. Nothing in the program starts this server.
 */
export function createLocalRepoServer(options: LocalRepoServerOptions): LoopbackServer {
  const { repositories, pickFolder, version, now = Date.now } = options;
  // Read once, so uptime counts from this call and not from the first request.
  const startedAt = now();
  const health: LoopbackRoute = {
    method: 'GET',
    path: '/api/health',
    // Reads the clock again for each answer. Uptime is in whole seconds, rounded down: 1,999 ms
    // after creation gives 1.
    answer: () =>
      jsonReply({
        status: 'ok',
        version,
        uptime: Math.floor((now() - startedAt) / 1_000),
        timestamp: new Date(now()).toISOString(),
      }),
  };
  return createLoopbackServer({
    name: 'LocalRepoServer',
    defaultPort: DEFAULT_SETTINGS.port,
    allowedOrigins: WEB_APP_ORIGINS,
    logsRefusals: true,
    routes: [
      health,
      ...repoRoutes(repositories.repoConfigService, pickFolder),
      ...searchRoutes(repositories),
      ...fileRoutes(repositories.fileService),
      ...gitRoutes(repositories.gitService),
    ],
  });
}
