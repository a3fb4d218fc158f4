/** What can be reached without a file, so that no mount can hide it. */
import { existsSync } from 'node:fs';

const PERL = '/usr/bin/perl';

/**
 * Closes the sockets without a file that are open outside, such as the X server's: through that one, a
 * command could type into any window. Linux can do this since version 6.12. On older ones the call
 * fails, and the command runs all the same.
 */
const CLOSE_SOCKETS = `
delete $ENV{PERL_BADLANG};
my $what = pack("Q3", 0, 0, 1);
my $rules = syscall(444, $what, 24, 0);
syscall(446, $rules, 0) if $rules >= 0;
exec { $ARGV[0] } @ARGV;
`;

/**
 * Returns bubblewrap's last arguments, which start the command without those sockets. Perl is on nearly
 * every Linux, starts fast, and can make any system call.
 */
export function startWithoutSockets(command: readonly string[]): string[] {
  if (!existsSync(PERL)) return ['--', ...command];
  // Otherwise, Perl warns if the engineer's locale isn't installed.
  return ['--setenv', 'PERL_BADLANG', '0', '--', PERL, '-e', CLOSE_SOCKETS, '--', ...command];
}

/**
 * For each kind of processor, its number and the first of the three system calls for key rings, which
 * are next to each other. Programs for 32 bits also run on the 64-bit kinds.
 */
const KEY_CALLS = [
  [0xc000003e, 248], // x86-64
  [0x40000003, 286], // x86
  [0xc00000b7, 217], // ARM, 64 bits
  [0x40000028, 309], // ARM, 32 bits
] as const;

const LOAD = 0x20;
const AND = 0x54;
const IS_EQUAL = 0x15;
const IS_AT_LEAST = 0x35;
const RETURN = 0x06;
const ALLOW = 0x7fff0000;
/** As if this kernel had no key rings, which every program has to expect. */
const NOT_BUILT_IN = 0x00050000 + 38;

/**
 * Returns the filter that keeps a command from the kernel's key rings, where logins are kept. A key
 * ring of its own wouldn't be enough, because it could add the user's to that.
 */
export function keyringFilter(): Buffer {
  // The operation, how many steps to skip if it is true or false, and its value.
  const steps = KEY_CALLS.flatMap(([processor, first]) => [
    [LOAD, 0, 0, 4],
    [IS_EQUAL, 0, 6, processor],
    [LOAD, 0, 0, 0],
    // This bit marks a call with short pointers.
    [AND, 0, 0, 0xbfffffff],
    [IS_AT_LEAST, 0, 2, first],
    [IS_AT_LEAST, 1, 0, first + 3],
    [RETURN, 0, 0, NOT_BUILT_IN],
    [RETURN, 0, 0, ALLOW],
  ]);
  return Buffer.concat(
    [...steps, [RETURN, 0, 0, ALLOW]].map(([operation = 0, ifTrue = 0, ifFalse = 0, value = 0]) => {
      const step = Buffer.alloc(8);
      step.writeUInt16LE(operation, 0);
      step.writeUInt8(ifTrue, 2);
      step.writeUInt8(ifFalse, 3);
      step.writeUInt32LE(value, 4);
      return step;
    }),
  );
}
