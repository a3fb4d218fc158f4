/*
 * Finds a language label for a path by its extension, using a lookup table that is built once when
 * the module loads.
 */
import { extname } from 'node:path';

/**
 * Extensions are in lower case and keep their dot, because they are compared with the lower-cased
 * result of extname.
 */
const EXTENSIONS_OF: Readonly<Record<string, readonly string[]>> = {
  typescript: ['.ts', '.tsx'],
  javascript: ['.js', '.jsx', '.mjs', '.cjs'],
  python: ['.py'],
  java: ['.java'],
  kotlin: ['.kt'],
  go: ['.go'],
  rust: ['.rs'],
  ruby: ['.rb'],
  php: ['.php'],
  csharp: ['.cs'],
  cpp: ['.cpp', '.hpp'],
  c: ['.c', '.h'],
  swift: ['.swift'],
  scala: ['.scala'],
  vue: ['.vue'],
  svelte: ['.svelte'],
  html: ['.html'],
  css: ['.css'],
  scss: ['.scss'],
  sass: ['.sass'],
  less: ['.less'],
  sql: ['.sql'],
  shell: ['.sh', '.bash', '.zsh'],
  yaml: ['.yaml', '.yml'],
  json: ['.json'],
  xml: ['.xml'],
  markdown: ['.md', '.mdx'],
  plaintext: ['.txt'],
  dotenv: ['.env'],
  toml: ['.toml'],
  ini: ['.ini', '.cfg'],
  dockerfile: ['.dockerfile'],
  prisma: ['.prisma'],
  graphql: ['.graphql', '.gql'],
};

/**
 * Turns the table around: the typescript entry becomes .ts → typescript and .tsx → typescript. If
 * two labels listed the same extension, the later one would win.
 */
const EXT_TO_LANGUAGE = new Map(
  Object.entries(EXTENSIONS_OF).flatMap(([label, extensions]) =>
    extensions.map((extension) => [extension, label] as const),
  ),
);

/** Returns the language for the name's extension, as editors and models call it. */
export function languageLabel(path: string): string {
  return EXT_TO_LANGUAGE.get(extname(path).toLowerCase()) ?? 'plaintext';
}
