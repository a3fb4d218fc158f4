/** One of git's settings, and how to pass it to git. */
export interface GitSetting {
  readonly key: string;
  /** Undefined if only the name is given, which means "true". */
  readonly value: string | undefined;
}

/** Returns the setting as it is written in a file. */
export function settingText({ key, value }: GitSetting): string {
  const [, section = '', subsection, name = ''] = /^([^.]+)(?:\.([^]*))?\.([^.]+)$/.exec(key) ?? [];
  const head = subsection === undefined ? section : `${section} ${quotedSetting(subsection)}`;
  return `[${head}]\n\t${name}${value === undefined ? '' : ` = ${quotedSetting(value)}`}\n`;
}

const quotedSetting = (text: string): string =>
  `"${text.replace(/["\\]/g, String.raw`\$&`).replaceAll('\n', String.raw`\n`)}"`;

/** Returns the settings as variables, which override every file. */
export function settingVariables(settings: readonly GitSetting[]): Record<string, string> {
  const variables: Record<string, string> = { GIT_CONFIG_COUNT: String(settings.length) };
  for (const [index, { key, value = 'true' }] of settings.entries()) {
    variables[`GIT_CONFIG_KEY_${index}`] = key;
    variables[`GIT_CONFIG_VALUE_${index}`] = value;
  }
  return variables;
}
