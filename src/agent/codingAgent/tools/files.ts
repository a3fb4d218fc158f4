/** The worktree's files are only ever opened inside the sandbox, because commands can put links there. */
import type { RunSandbox } from '../sandbox/runSandbox.ts';

type Run = RunSandbox['run'];

interface FoundFile {
  /** Without links, even if the rest of the path doesn't exist yet. */
  readonly path: string;
  /** Anything but a regular file could block its reader forever. */
  readonly kind: 'file' | 'other' | 'missing';
  /** A sparse file can claim any size. */
  readonly bytes: number;
  /** Whether it has changed since the agent's last step. */
  readonly isNew: boolean;
}

const FIND = `
rest=$1 path= links=0
while [ "$rest" ]; do
  name=\${rest%%/*}
  rest=\${rest#"$name"}
  rest=\${rest#/}
  case $name in
    '' | .) ;;
    ..) path=\${path%/*} ;;
    *)
      if [ -L "$path/$name" ] && [ $((links += 1)) -le 40 ]; then
        to=$(readlink "$path/$name")
        case $to in /*) path= ;; esac
        rest=$to/$rest
      else
        path=$path/$name
      fi
      ;;
  esac
done
bytes=0 new=
if [ -f "$path" ]; then
  kind=file
  # A file that somebody has moved there keeps its own time.
  new=$(find "$path" -cnewer "$TMPDIR/kelvo-step" 2> /dev/null | head -c 1)
  bytes=$(wc -c < "$path") || exit
elif [ -e "$path" ]; then kind=other; else kind=missing; fi
printf '%s %d %s%s' $kind "$bytes" "\${new:+new }" "$path"
`;

/** Finds out where an absolute path leads. */
export async function findFile(run: Run, path: string): Promise<FoundFile> {
  const output = await run(FIND, { args: [path] });
  const [, kind, bytes, isNew, found = ''] = /^(\w+) (\d+) (new )?([^]*)$/.exec(output) ?? [];
  return {
    path: found,
    kind: kind === 'file' || kind === 'other' ? kind : 'missing',
    bytes: Number(bytes),
    isNew: isNew !== undefined,
  };
}

export async function readFile(
  run: Run,
  path: string,
  onBytes: (bytes: Buffer) => void,
): Promise<void> {
  await run('cat "$1"', { args: [path], onStdout: onBytes });
}

/**
 * Nobody's work may be lost with a full disk, or if this program is killed meanwhile. So nothing is written before
 * all of the content is here, whose length is the second argument.
 */
const WRITE = `
new=$(mktemp) && trap 'rm -f "$new" "$old"' EXIT && cat > "$new" || exit
[ "$(wc -c < "$new")" -eq "$2" ] || exit
if [ -e "$1" ]; then
  old=$(mktemp) && cp -p "$1" "$old" || exit
  # If the file has a second name, for example in a package manager's cache, it stays unchanged there.
  if [ "$(find "$1" -links +1)" ]; then
    own=$(mktemp) && cp -p "$1" "$own" && mv -f "$own" "$1" || exit
  fi
  cp "$new" "$1" || { cat "$old" > "$1"; exit 1; }
else
  mkdir -p "\${1%/*}" && : > "$1" && cp "$new" "$1" || { rm -f "$1"; exit 1; }
fi
`;

/** Creates or overwrites a file. */
export async function writeFile(run: Run, path: string, content: string | Buffer): Promise<void> {
  await run(WRITE, { args: [path, `${Buffer.byteLength(content)}`], input: content });
}
