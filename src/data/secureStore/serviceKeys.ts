/** The slots of the key store. */
export const SERVICE_KEYS = [
  'claude',
  'jira',
  'confluence',
  'figma',
  'figma_file_key',
  'slack',
  'slack_session',
  'openai',
  'google',
  'brave',
] as const;

export type ServiceKey = (typeof SERVICE_KEYS)[number];

export function isServiceKey(value: unknown): value is ServiceKey {
  return SERVICE_KEYS.some((service) => service === value);
}
