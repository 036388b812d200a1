import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";

/** Shows a file or folder in its own program, or in the system's window for files. Says so where there is none. */
export async function openOutside(how: "openPath" | "showItemInFolder", path: string): Promise<void> {
  const opened = await norvane()?.[how]?.(path);
  if (!opened?.success) toast.warning(i18n.t("context:openFile.noProgram", "没有可以打开它的程序"));
}
