const LONGEST_PATH = 4_096;

/** Whether a typed text can name a folder on another device, whatever its system: a whole path below a root. */
export function isValidRemoteWorkingDir(text: string): boolean {
  const path = text.trim();
  if (!path || path.includes("\0") || path.length > LONGEST_PATH) return false;
  if (path.startsWith("/")) return leadsBelowRoot(path.split("/"));
  if (/^[a-z]:[\\/]\S/i.test(path)) return leadsBelowRoot(path.slice(3).split(/[\\/]+/));
  // a share: its server and its name come before the folders
  if (path.startsWith("\\\\"))
    return leadsBelowRoot(
      path
        .split(/[\\/]+/)
        .filter(Boolean)
        .slice(2),
    );
  return false;
}

function leadsBelowRoot(steps: string[]): boolean {
  let depth = 0;
  for (const step of steps) {
    if (step === "" || step === ".") continue;
    depth = step === ".." ? Math.max(depth - 1, 0) : depth + 1;
  }
  return depth > 0;
}
