/*
 * Tells the person that a workspace's agents run on another device and offers to run them here.
 * The outer component decides whether there is anything to say; the inner one holds the state of
 * an attempt. Each attempt passes runHere a function that finds the folder, and an error that
 * comes out of it is shown in the notice. Where the usual search can't settle on a folder, the
 * button changes to choosing one by hand.
 */
import { MonitorOff, MonitorSmartphone } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { WorkFolder } from "#protocol/api/workspace.ts";
import { isOnlineDeviceStatus, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { fileNameOf, shortenPath } from "#src/services/paths.ts";
import {
  chooseOtherFolder,
  findWorkingDirConflict,
  folderLeftHere,
  textOfConflict,
} from "#src/spaces/chooseFolder.ts";
import { prepareWorkspace } from "#src/spaces/projectWorkspaces.ts";
import { resolveRunLocation } from "#src/spaces/runLocation.ts";
import { runHere } from "#src/spaces/runHere.ts";
import { type SpaceRecord, useSpaceStore, workplaceOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

const PATH_LENGTH = 60;

/** Says that agents of a workspace work on another device, and brings them here. Draws nothing for this one's own. */
export function ExecutionRecoveryBanner({ spaceId }: { spaceId: string }) {
  const space = useSpaceStore(({ spaces }) => workplaceOf(spaces, spaceId));
  // The selector ignores the store's state and asks resolveRunLocation instead; going through the
  // store has it asked again whenever the devices change.
  const isElsewhere = useDeviceStore(() => resolveRunLocation({ spaceId }) === "remote");
  // The key gives another workspace a new notice, so that an error or a busy button doesn't carry
  // over.
  return space && isElsewhere ? <Notice key={space.id} space={space} /> : null;
}

function Notice({ space }: { space: SpaceRecord }) {
  const { t } = useTranslation(["chat", "space"]);
  const device = useDeviceStore(({ devices }) => devices.find(({ id }) => id === space.device_id));
  const [isBusy, setIsBusy] = useState(false);
  const [needsFolder, setNeedsFolder] = useState(false);
  const [problem, setProblem] = useState<string>();
  // A device missing from the list doesn't count as offline: the notice then keeps its milder
  // form, with an empty name.
  const isAway = device !== undefined && !isOnlineDeviceStatus(device.status);
  const folder = space.working_dir ?? "";

  // Runs one attempt with the given way of finding a folder. The old problem is cleared first, and
  // the button is released whether the attempt succeeds or fails.
  const bringHere = async (find: () => Promise<WorkFolder | undefined | false>) => {
    setIsBusy(true);
    setProblem(undefined);
    try {
      await runHere(space, find);
    } catch (error) {
      setProblem(messageOf(error));
    } finally {
      setIsBusy(false);
    }
  };
  // No choice becomes false, because undefined already has a meaning: findFolder returns it when
  // the recorded path can be used as it stands.
  const chooseFolder = async () => (await chooseOtherFolder(space)) ?? false;
  // Tries the gentlest way first: a folder left here earlier, then the recorded path, then a newly
  // prepared folder, and only then the person. Because every step returns or throws, a later one
  // can rely on the earlier ones having failed.
  const findFolder = async () => {
    const left = folderLeftHere(space);
    // The remembered folder may have been deleted since, so it counts only if it is still a
    // directory.
    if (left && (await norvane()?.fileSystem?.pathExists?.(left.path))?.isDirectory) return left;
    const found = await norvane()?.fileSystem?.pathExists?.(folder);
    // on another computer a folder of the same path may be another workspace's
    const user = findWorkingDirConflict(space.organization_id, folder, space.id);
    if (!user && found?.success && found.isDirectory) return undefined;
    // its folder was made without a question, too
    const isFirst = space.is_home && fileNameOf(folder) === space.name;
    // Applies to project workspaces and to a home workspace whose folder bears its name. Those of
    // type "code" are left out, so they never get a freshly prepared folder in place of their own.
    if ((space.project_id || isFirst) && space.working_dir_type !== "code") {
      const { working_dir } = await prepareWorkspace(space.organization_id, space.name);
      return { path: working_dir, type: "mixed" as const };
    }
    // The path is in use by another workspace. The button is switched to choosing before the
    // throw, so the message appears together with a way on.
    if (user) {
      setNeedsFolder(true);
      throw new Error(textOfConflict(user));
    }
    // nobody has opened it to Norvane on this device
    if (!found?.success) return chooseFolder();
    // Reached when the path could be looked up but is no directory here. Nothing sets needsFolder
    // back, so later presses go straight to choosing.
    setNeedsFolder(true);
    throw new Error(
      t("executionRecovery.directoryMissing", {
        path: folder,
        defaultValue: "工作目录在此设备上不存在：{{path}}",
      }),
    );
  };
  return (
    <StatusNotice
      tone={isAway ? "warning" : "info"}
      size="sm"
      role="status"
      icon={isAway ? <MonitorOff size={14} aria-hidden /> : <MonitorSmartphone size={14} aria-hidden />}
      description={
        <>
          {isAway
            ? t("executionRecovery.offline", "运行此工作空间的设备已离线")
            : t("executionRecovery.elsewhere", {
                device: device?.name ?? "",
                defaultValue: "Agent 在「{{device}}」上工作，你可以在这里查看和发送消息。",
              })}
          {isAway && (
            <div className="text-muted" title={folder}>
              {shortenPath(folder, PATH_LENGTH)}
            </div>
          )}
          {problem && (
            <div role="alert" className="text-danger">
              {problem}
            </div>
          )}
        </>
      }
      actions={
        needsFolder ? (
          <Button loading={isBusy} onClick={() => void bringHere(chooseFolder)}>
            {t("space:workingDir.relocateAction", "重新选择...")}
          </Button>
        ) : (
          <Button
            variant={isAway ? "secondary" : "ghost"}
            loading={isBusy}
            onClick={() => void bringHere(findFolder)}
          >
            {isBusy
              ? t("executionRecovery.recovering", "正在接管…")
              : t("executionRecovery.action", "改用此设备运行")}
          </Button>
        )
      }
    />
  );
}
