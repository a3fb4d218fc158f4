/** What the lines of the coding agent's profile require. */
export interface SandboxRules {
  /** Folders that may be written to, whether they exist or not. */
  readonly writable: readonly string[];
  /** Can't be replaced or removed. Folders still accept files, and files stay unchanged. */
  readonly fixed: readonly string[];
  /** Nothing may be written where this matches. */
  readonly controlFiles: RegExp | undefined;
  readonly home: string;
  /** Folders elsewhere that can't be read. */
  readonly hidden: readonly string[];
  /** Exceptions in the home folder that can be read. */
  readonly readable: readonly string[];
  /** What can't be read within those exceptions, nor reached elsewhere. */
  readonly closed: readonly string[];
}

const HEADS = [
  'version 1',
  'allow default',
  'deny file-write*',
  'allow file-write*',
  'deny file-write*',
  'deny file-read*',
  'allow file-read*',
  'allow file-read-metadata',
  "if (defined? 'file-test-existence) (begin (deny file-test-existence) (allow file-test-existence))",
  'deny mach-lookup (global-name "com.apple.SecurityServer")',
  "if (defined? 'lsopen) (deny lsopen)",
  "if (defined? 'appleevent-send) (deny appleevent-send)",
  "if (defined? 'job-creation) (deny job-creation)",
  "if (defined? 'same-sandbox) (begin (deny signal) (allow signal (target same-sandbox)))",
  'deny network-outbound',
  'allow network-outbound',
];

/** The last line, if there is anything to hide among what can be read. */
const HIDDEN_AGAIN = 'deny file-read*';

const ENTRY = / \((subpath|literal|regex) ("(?:[^"\\]|\\.)*")\)/g;

/** Returns undefined for any other profile, because nothing may run half guarded. */
export function readProfile(profile: string): SandboxRules | undefined {
  const lines = profile.split('\n');
  const entries = lines.map((line) =>
    [...line.matchAll(ENTRY)].map(([, kind, text = '']) => ({
      kind,
      text: text.slice(1, -1).replace(/\\(.)/g, '$1'),
    })),
  );
  const heads = lines.map((line) => line.replace(ENTRY, ''));
  const known = heads.length > HEADS.length ? [...HEADS, HIDDEN_AGAIN] : HEADS;
  if (heads.join('\n') !== known.map((head) => `(${head})`).join('\n')) return undefined;

  const of = (line: number, ...kinds: string[]) =>
    (entries[line] ?? []).filter(({ kind = '' }) => kinds.includes(kind)).map(({ text }) => text);
  const writable = of(3, 'subpath');
  const [home, ...hidden] = of(5, 'subpath');
  const patterns = of(4, 'regex');
  if (!home || writable.some((path) => `${home}/`.startsWith(`${path.replace(/\/$/, '')}/`))) {
    return undefined;
  }
  return {
    writable,
    fixed: of(4, 'literal'),
    controlFiles: patterns.length > 0 ? new RegExp(patterns.join('|')) : undefined,
    home,
    hidden,
    readable: of(6, 'subpath', 'literal'),
    // A socket that doesn't exist can't be reached, and neither can any in a hidden folder.
    closed: [
      ...of(HEADS.length, 'subpath'),
      ...of(HEADS.indexOf('deny network-outbound'), 'subpath').filter(
        (path) => path !== home && !hidden.includes(path),
      ),
    ],
  };
}
