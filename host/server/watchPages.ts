import { watch } from "node:fs";

/** A build writes many files at once. */
const QUIET_MS = 300;

/** Tells when the served pages were built again; only development builds listen. */
export function watchPages(folder: string, onChange: () => void): () => void {
  let quiet: ReturnType<typeof setTimeout> | undefined;
  // every build writes the pages themselves anew, and those lie directly in the folder
  const watcher = watch(folder, () => {
    clearTimeout(quiet);
    quiet = setTimeout(onChange, QUIET_MS);
  });
  return () => {
    clearTimeout(quiet);
    watcher.close();
  };
}
