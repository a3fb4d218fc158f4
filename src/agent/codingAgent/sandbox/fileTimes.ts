/**
 * A function for scripts. It prints each file that git knows, after its tag of `git ls-files -v`, its time, and 1 if
 * that is exactly the time in git's index, or else 0. Git itself only compares seconds, and then takes a file for
 * unchanged that somebody saves twice within one.
 */
export const FILE_TIMES = String.raw`
file_times() {
  git ls-files -v --debug -z -- "$@" | perl -MTime::HiRes=lstat -0777 -ne '
    while (/\G(.) (.*?)\0(?:  [^\n]*\n)  mtime: (\d+):(\d+)\n(?:  [^\n]*\n){3}/gs) {
      my ($tag, $name, $noted) = ($1, $2, $3 + $4 / 1e9);
      my $time = (lstat $name)[9] or next;
      print "$tag $time ", abs($time - $noted) < 1e-6 ? 1 : 0, " $name\0";
    }'
}`;
