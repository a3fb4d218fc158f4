/** Left out of trees: anything generated, downloaded or maintained by tools. */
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

/** Returns whether a file or folder with this name should be shown as part of a repository. */
export function isShownInTrees(name: string): boolean {
  return (!name.startsWith('.') || name.startsWith('.env')) && !EXCLUDED_PATTERNS.has(name);
}
