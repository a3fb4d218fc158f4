/**
 * Adds every change in the copy to git's index. Repositories that a command has created inside it are
 * left out.
 */
export const ADD_ALL = `# Git would wait forever for a pipe.
repositories=$(find . -name .git -prune -print -o -type p -exec rm -f {} +)
{
  echo .
  # In quotes, so that each name is a single line of plain letters. A repository ends with a slash.
  [ "$repositories" = ./.git ] ||
    git -c core.quotePath=true ls-files -o --exclude-standard |
    sed -n -e 's/^"\\(.*\\)\\/"$/":(exclude,literal)\\1"/p' -e t -e 's/^\\(.*\\)\\/$/:(exclude,literal)\\1/p'
} | git add -A --pathspec-from-file=-`;
