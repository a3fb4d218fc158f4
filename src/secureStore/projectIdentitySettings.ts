import type { MessageRouter } from '../bridge/router.ts';
import { textField } from '../shared/input.ts';
import { cutText } from '../shared/text.ts';
import { persistInFile, type SettingPersistence } from './setting.ts';

/** The line goes out with every model request that carries the project's context. */
export const MAX_IDENTITY_CHARS = 200;

/**
 * The engineer's own line on the ticket board in hand, in place of the identity that is derived
 * from meetings. Empty means: derive it.
 */
export interface ProjectIdentitySettings {
  get(): string;
  set(identity: string): Promise<void>;
}

export async function createProjectIdentitySettings(
  persistence: SettingPersistence<string>,
): Promise<ProjectIdentitySettings> {
  let line = normalizeIdentity((await persistence.load()) ?? '');
  return {
    get: () => line,
    async set(identity) {
      line = normalizeIdentity(identity);
      await persistence.save(line);
    },
  };
}

export async function createDefaultProjectIdentitySettings(
  folder: string,
): Promise<ProjectIdentitySettings> {
  const path = { folder, file: 'kelvo-identity.json', member: 'identity' };
  const isText = (value: unknown): value is string => typeof value === 'string';
  return await createProjectIdentitySettings(persistInFile(path, isText));
}

export function registerProjectIdentityIpc(
  router: MessageRouter,
  settings: ProjectIdentitySettings,
): void {
  router.handle('project-identity:get', () => ({ identity: settings.get() }));
  router.handle('project-identity:set', async (_event, input) => {
    const identity = textField(input, 'identity');
    if (identity === undefined) {
      return { ok: false, error: 'Invalid payload: { identity: string } required' };
    }
    await settings.set(identity);
    return { ok: true };
  });
}

function normalizeIdentity(identity: string): string {
  return cutText(identity.trim(), MAX_IDENTITY_CHARS);
}
