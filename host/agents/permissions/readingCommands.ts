/** Commands that only look, whatever their arguments. */
const READING = (
  "ls dir cat head tail wc pwd cd pushd popd echo printf which type whereis file stat du df tree grep egrep fgrep rg " +
  "uniq cut tr nl tac rev fold paste column diff cmp comm basename dirname realpath readlink date whoami id uname " +
  "hostname uptime jq md5sum sha1sum sha256sum cksum test [ true false : sleep seq expr strings od hexdump"
).split(" ");

const GIT_READING = (
  "status log diff show rev-parse rev-list ls-files ls-tree blame describe shortlog cat-file merge-base name-rev " +
  "diff-tree for-each-ref show-ref count-objects check-ignore"
).split(" ");

/** Whether it changes nothing, as far as its words tell. */
export function isReadingCommand({ program, args }: { program: string; args: string[] }): boolean {
  if (args.length === 1 && /^(--version|-v|-V|--help|-h|version)$/.test(args[0]!)) return true;
  if (program === "git") return isReadingGit(args);
  if (program === "find") return !args.some((arg) => /^-(delete|fprint|fls|exec|ok)/.test(arg));
  if (program === "sort") return !args.some((arg) => /^(-\w*o|--output|--compress-program)/.test(arg));
  if (program === "sed") return args[0] === "-n" && /^[\d,$]+p$/.test(args[1] ?? "");
  if (program === "rg") return !args.some((arg) => arg.startsWith("--pre"));
  return READING.includes(program);
}

function isReadingGit(args: string[]): boolean {
  const words = args[0] === "--no-pager" ? args.slice(1) : args;
  const [verb = "", ...rest] = words[0] === "-C" ? words.slice(2) : words;
  // these name a file to write or a program to run
  if (rest.some((arg) => /^(--output|--ext-diff|--textconv|-O|--open-files)/.test(arg))) return false;
  const isListing = rest.every((arg) => /^(-a|-r|-v|-vv|-l|--list|--all|--show-current|list)$/.test(arg));
  if (["branch", "tag", "remote", "worktree"].includes(verb)) return isListing;
  if (verb === "stash") return rest[0] === "list" || rest[0] === "show";
  if (verb === "config") return /^(--get|--get-all|--list|-l|get|list)$/.test(rest[0] ?? "");
  return GIT_READING.includes(verb);
}
