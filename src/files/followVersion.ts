import { isHostAway, norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { isSamePath } from "#src/services/paths.ts";

/** An agent's change is on the screen before one looks there; asking costs next to nothing. */
const LOOK_AGAIN_MS = 1_000;
/** How long a drive may be silent before people are told what they wait for. */
const SILENT_MS = 5_000;

const log = createLogger("Files");

export interface VersionFollower {
  /**
   * When the file was last written to, in milliseconds: at first, and whenever the file or its rights change. Null while it
   * isn't there.
   */
  onVersion: (modifiedAt: number | null) => void;
  /** The drive on which the file lies has stopped answering, or answers again. */
  onSilence: (isSilent: boolean) => void;
}

/** Looks at a file of this computer until the returned function is called. */
export function followVersion(path: string, { onVersion, onSilence }: VersionFollower): () => void {
  const files = norvane()?.fileSystem;
  let seen: string | undefined;
  let isSilent = false;
  let askedAt = 0;
  let isOver = false;
  const tellSilence = (next: boolean) => {
    if (next !== isSilent && !isOver) onSilence((isSilent = next));
  };
  const look = async () => {
    if (isHostAway()) {
      // the drive has the time from when it can be asked again
      askedAt &&= Date.now();
      return tellSilence(false);
    }
    // each question to a drive that doesn't answer keeps one of the host's few threads
    if (askedAt) return tellSilence(Date.now() - askedAt > SILENT_MS);
    if (document.hidden) return;
    askedAt = Date.now();
    try {
      const found = await files?.pathExists?.(path);
      const times = `${found?.modifiedAt} ${found?.changedAt}`;
      if (!isOver && times !== seen) {
        seen = times;
        onVersion(found?.modifiedAt ?? null);
      }
    } catch (error) {
      log.debug("a file can't be looked at:", error);
    }
    askedAt = 0;
    tellSilence(false);
  };
  void look();
  const timer = setInterval(() => void look(), LOOK_AGAIN_MS);
  // where somebody watches the folder, the change is known at once
  const leave = files?.onWatchEvent?.(({ fullPath }) => {
    if (fullPath && isSamePath(fullPath, path)) void look();
  });
  return () => {
    isOver = true;
    clearInterval(timer);
    leave?.();
  };
}
