/** Left out of trees: what is generated, fetched or kept by tools. */
const EXCLUDED_PATTERNS = new Set([
  'node_modules',
  '.git',
  'dist',
  'dist-electron',
  'release',
  'out',
  'build',
  'coverage',
  '__pycache__',
  '.next',
  '.nuxt',
  '.cache',
  '.idea',
  '.vscode',
  'vendor',
  'target',
]);

/** Whether a file or folder of this name belongs into the picture of a repository. */
export function isShownInTrees(name: string): boolean {
  return (!name.startsWith('.') || name.startsWith('.env')) && !EXCLUDED_PATTERNS.has(name);
}
