import { envText } from './env.ts';
import { runProgram } from './runProgram.ts';

const START = '__KELVO_PATH__';
const END = '__END__';

/** The files with a company's own certificates. */
export const CERTIFICATES = [
  'CURL_CA_BUNDLE',
  'NODE_EXTRA_CA_CERTS',
  'REQUESTS_CA_BUNDLE',
  'SSL_CERT_FILE',
] as const;

/** Where Go looks for modules, and whose names no public server may learn. */
export const GO_SERVERS = ['GONOPROXY', 'GONOSUMDB', 'GOPRIVATE', 'GOPROXY', 'GOSUMDB'] as const;

/**
 * Where programs are, the engineer's language, where git's settings are if they have another place than usual, and
 * what networks need.
 */
const NAMES = [
  'PATH',
  'JAVA_HOME',
  'LANG',
  'XDG_CONFIG_HOME',
  'GIT_CONFIG_GLOBAL',
  ...CERTIFICATES,
  ...GO_SERVERS,
  ...(['http_proxy', 'https_proxy', 'no_proxy'] as const),
  ...(['HTTP_PROXY', 'HTTPS_PROXY', 'NO_PROXY'] as const),
] as const;

type TerminalVariables = Readonly<Partial<Record<(typeof NAMES)[number], string>>>;

let ofEngineer: Promise<TerminalVariables> | undefined;

/**
 * Returns what the start-up files of the engineer's terminal set, which a program started from the Dock
 * doesn't get. They are read once. Returns nothing if they can't be read.
 */
export const terminalVariables = (): Promise<TerminalVariables> =>
  (ofEngineer ??= loginShellVariables(envText(process.env, 'SHELL') ?? '/bin/zsh'));

export const terminalPath = async (): Promise<string | undefined> =>
  (await terminalVariables()).PATH;

export async function loginShellVariables(shell: string): Promise<TerminalVariables> {
  const command = NAMES.map((name) => `printf '${START}%s${END}' "$${name}"`).join('; ');
  const { stdout } = await runProgram(shell, ['-lic', command], { timeoutMs: 10_000 });
  // Start-up files may print anything before and after them.
  const values = stdout.split(START).slice(1);
  return Object.fromEntries(
    NAMES.flatMap((name, at) => {
      const [value, end] = values[at]?.split(END, 2) ?? [];
      return value && end !== undefined ? [[name, value]] : [];
    }),
  );
}
