/*
 * Warns that a space's working folder can't be reached and lets people check again or choose
 * another folder. The space is looked up through workplaceOf, and its health comes from the shared
 * hook, which also supplies the retry. A workspace that runs on another device draws nothing here.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { shortenPath } from "#src/services/paths.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { toast } from "#src/ui/toast.tsx";
import { relocateSpace } from "./changeSpace.ts";
import { type SpaceRecord, useSpaceStore, workplaceOf } from "./useSpaceStore.ts";
import { useWorkspaceRootHealth } from "./workingDirHealth.ts";

const PATH_LENGTH = 60;

/** Says why agents can't work in a space, and offers the way out. Draws nothing while all is well. */
export function WorkingDirUnreachableBanner({ spaceId }: { spaceId: string }) {
  const space = useSpaceStore(({ spaces }) => workplaceOf(spaces, spaceId));
  // Keyed by the space that was found, not by the id passed in, so the busy state starts anew when
  // the lookup leads to another space.
  return space ? <Notice key={space.id} space={space} /> : null;
}

function Notice({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation("space");
  const { status, retry } = useWorkspaceRootHealth(space);
  const [isBusy, setIsBusy] = useState(false);

  // Keeps both buttons blocked while the work runs; a thrown error ends as a toast and the banner
  // stays usable.
  const mend = async (work: () => Promise<void>) => {
    setIsBusy(true);
    try {
      await work();
    } catch (error) {
      toast.error((error as Error).message);
    } finally {
      setIsBusy(false);
    }
  };
  const relocate = async () => {
    // Works on the space that was found, and stays silent when no folder was saved.
    if (await relocateSpace(space.id)) toast.success(t("workingDir.saved", "工作目录已保存"));
  };

  if (status === "unreachable")
    return (
      <StatusNotice
        tone="warning"
        title={t("workingDir.bannerTitle", "Agent 工作目录不可访问")}
        description={
          <>
            <div title={space.working_dir}>{shortenPath(space.working_dir ?? "", PATH_LENGTH)}</div>
            {t("workingDir.bannerHint", "可能被移动、改名或删除，或外置盘未挂载。")}
          </>
        }
        actions={
          <>
            <Button variant="ghost" disabled={isBusy} onClick={retry}>
              {t("workingDir.retryAction", "重试")}
            </Button>
            <Button loading={isBusy} onClick={() => void mend(relocate)}>
              {t("workingDir.relocateAction", "重新选择...")}
            </Button>
          </>
        }
      />
    );
  return null;
}
