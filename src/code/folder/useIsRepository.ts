import { useEffect, useState } from "react";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";

/** The folder's own view would begin to read it, only to give way a moment later. */
const PATIENCE_MS = 150;

const log = createLogger("KivFolder");

/** Whether a folder is a repository; undefined for the moment in which git answers. */
export function useIsRepository(rootPath: string, isWanted: boolean): boolean | undefined {
  const [answer, setAnswer] = useState<{ rootPath: string; isRepo: boolean }>();
  useEffect(() => {
    if (!isWanted) return undefined;
    let isOver = false;
    const tell = (isRepo: boolean) => !isOver && setAnswer({ rootPath, isRepo });
    const timer = setTimeout(() => tell(false), PATIENCE_MS);
    void isRepository(rootPath).then((isRepo) => {
      clearTimeout(timer);
      tell(isRepo);
    });
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [rootPath, isWanted]);
  if (!isWanted) return false;
  return answer?.rootPath === rootPath ? answer.isRepo : undefined;
}

async function isRepository(rootPath: string): Promise<boolean> {
  try {
    const answer = await norvane()?.git?.isGitRepo?.(rootPath);
    return answer?.success === true && answer.isRepo;
  } catch (error) {
    log.warn("the folder counts as one without a repository:", error);
    return false;
  }
}
