import type { AllowedPathRequest } from "#protocol/host/folders.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { SentenceError } from "#src/services/sentenceError.ts";

const log = createLogger("AllowFolder");

/**
 * Opens a folder to Norvane, and to the agents of a workspace or of one conversation. The person is asked unless they
 * have said yes before. Fails with a sentence when they don't want it, or when too much hangs on the folder.
 */
export async function allowFolder(request: AllowedPathRequest): Promise<void> {
  const append = norvane()?.workspace?.appendSessionAllowedPath;
  if (!append)
    return log.warn("session directory authorization bridge unavailable; using existing path policy");
  const { success, error } = await append(request);
  if (success) return;
  throw new SentenceError(
    error
      ? i18n.t("space:create.folderTooWide", "这里不能作为工作目录，请选择其中的一个文件夹")
      : i18n.t("space:folder.notAllowed", "Norvane 还不能使用这个文件夹"),
  );
}
