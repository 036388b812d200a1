/*
 * Shows the folder in which agents of a space work and the devices that can run them, and changes
 * either. All work passes through attempt, which keeps one busy flag and one error notice for the
 * folder card and the device rows together. Choosing a device leads through selectExecutionDevice
 * to bind, with a confirmation in between when this device takes over from an offline one. bind
 * calls bindAt, which may ask for another folder, and afterwards reloads the spaces.
 */
import { Check, CircleDashed, CircleDot, CircleOff, FolderOpen, Monitor } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { DeviceApi } from "#src/accounts/deviceApi.ts";
import { type Device, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import { norvane } from "#src/bridge/host.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { shortenPath } from "#src/services/paths.ts";
import { chooseWorkFolder } from "#src/spaces/chooseFolder.ts";
import { relocateSpace } from "#src/spaces/changeSpace.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { reloadSpaces } from "#src/spaces/useSpaceStore.ts";
import { useWorkspaceRootHealth } from "#src/spaces/workingDirHealth.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListCard, TitledCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { useHasEditorRole } from "../rights.ts";
import type { SectionProps } from "./agentSettingsSheet.tsx";

/**
 * The length handed to shortenPath; the full path stays in the tooltip.
 */
const PATH_LENGTH = 52;

/** Chooses the folder in which agents work, and the person's device on which it lies. */
export function WorkingDirSection({ space, canEdit }: SectionProps) {
  const { t } = useTranslation("space");
  // Separate from canEdit: this right governs the device buttons, canEdit the choice of a folder.
  const mayBind = useHasEditorRole();
  const { currentDevice, devices, loadDevices } = useDeviceStore();
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  // The device that waits for confirmation to take over; undefined keeps the dialog closed.
  const [recovered, setRecovered] = useState<Device>();
  const { organization_id: organizationId, device_id: boundId } = space;
  useEffect(() => void loadDevices(organizationId), [loadDevices, organizationId]);

  // Catches the failure of the work, so its own promise fulfils either way. The confirmation
  // dialog therefore sees no rejection from bind; the notice tells what went wrong.
  const attempt = async (work: () => Promise<unknown>) => {
    setError("");
    setIsBusy(true);
    try {
      await work();
    } catch (failure) {
      // The message is shown as it is, so work handed to attempt should throw errors whose message
      // is a sentence for the person.
      setError((failure as Error).message);
    } finally {
      setIsBusy(false);
    }
  };
  /** The folder of that path there may be another workspace's: on this device the person can choose another one. */
  const bindAt = async (device: Device, isRecovery: boolean) => {
    // Both tries below send the version this render knew.
    const { id, config_version: version } = space;
    try {
      await DeviceApi.bindSpaceDevice(id, device.id, version, isRecovery);
    } catch (failure) {
      const isTaken = errorCodeOf(failure) === "WORKING_DIR_CONFLICT";
      // The chooser opens just for a conflict on the current device, as its folders are the ones
      // that can be picked here. In other cases, or when nothing is picked, folder is falsy and
      // the first failure goes on to bind.
      const folder = isTaken && device.id === currentDevice?.id && (await chooseWorkFolder());
      if (!folder) throw failure;
      const place = { working_dir: folder.path, working_dir_type: folder.type };
      // Outside the try, so a second conflict is not answered with another chooser but reaches
      // bind as a failure.
      await DeviceApi.bindSpaceDevice(id, device.id, version, isRecovery, undefined, place);
    }
  };
  // Turns the codes of a failure into words, since attempt shows nothing but the message.
  const bind = (device: Device, isRecovery: boolean) =>
    attempt(async () => {
      try {
        await bindAt(device, isRecovery);
      } catch (failure) {
        const isChanged = errorCodeOf(failure) === "VERSION_CONFLICT";
        const words = isRecovery
          ? t("device.recoverFailed", "恢复执行设备失败，请刷新后重试。")
          : t("device.bindFailed", "执行设备绑定失败");
        // A new error carries the sentence, and the original stays reachable as its cause.
        throw new Error(
          isChanged
            ? t("device.bindConflict", "执行设备已被他人更改，已加载最新状态，请重试")
            : failureText(failure, words),
          { cause: failure },
        );
      } finally {
        // After a failure too: the next try then carries the fresh config_version, without which a
        // version conflict would come back again.
        await reloadSpaces(organizationId);
      }
    });

  // Undefined when the space has no device or its device isn't in the loaded list; choosing one is
  // then an ordinary binding.
  const bound = devices.find(({ id }) => id === boundId);
  const selectExecutionDevice = (device: Device) => {
    // what runs there at the moment can't be asked
    const isRecovery = device.id === currentDevice?.id && bound?.status === "offline";
    // If the bound device is offline and the person picks this one, the dialog asks first and bind
    // gets true. Picking a third device, or this one while the bound one is online, binds at once
    // with false.
    if (isRecovery) setRecovered(device);
    else void bind(device, false);
  };
  // The bound device gets a check mark and no button. The others get a button if the person may
  // bind, greyed while any work runs.
  return (
    <>
      {error && <StatusNotice tone="danger" description={error} />}
      <WorkingDir space={space} canEdit={canEdit} isBusy={isBusy} onWork={attempt} />
      <ListCard title={t("tabs.device", "执行设备")}>
        {devices.map((device) => (
          <ExecutionDeviceRow
            key={device.id}
            device={device}
            selectable={mayBind && device.id !== boundId}
            selected={device.id === boundId}
            disabled={isBusy}
            onSelect={() => selectExecutionDevice(device)}
          />
        ))}
      </ListCard>
      <ConfirmDialog
        open={recovered !== undefined}
        onOpenChange={() => setRecovered(undefined)}
        title={t("device.recoverTitle", "改用本机运行？")}
        description={t("device.recoverHint", {
          device: bound?.name,
          defaultValue: "「{{device}}」已离线。之后这个工作空间在本机运行，可能需要重新选择工作目录。",
        })}
        confirmText={t("device.recover", "改用本机")}
        onConfirm={() => recovered && bind(recovered, true)}
      />
    </>
  );
}

interface WorkingDirProps extends SectionProps {
  isBusy: boolean;
  /**
   * Receives the work unstarted, so that the busy flag is set and the old error cleared before it
   * begins.
   */
  onWork: (work: () => Promise<unknown>) => Promise<void>;
}

/** Once chosen it stays: conversations and open files hang on it. Only one that can't be reached is chosen again. */
function WorkingDir({ space, canEdit, isBusy, onWork }: WorkingDirProps) {
  const { t } = useTranslation("space");
  // Set in the sheet's store, it lets even a reachable folder be chosen again.
  const relocate = useAgentSettingsSheetStore((state) => state.relocate);
  const { status } = useWorkspaceRootHealth(space);
  const { working_dir: folder } = space;
  // With a status other than these two, neither button appears: opening needs "ok", and choosing
  // needs one of both.
  const isHere = status === "ok" || status === "unreachable";
  // A reachable folder without relocate gives the button for opening; an unreachable one, or none
  // at all with status "ok", gives the one for choosing, if the person may edit.
  const mayChoose = canEdit && isHere && (relocate || status === "unreachable" || !folder);
  const openFolder = async () => {
    // The assertion holds because the button that leads here is rendered only when there is a
    // folder.
    const opened = await norvane()?.openPath?.(folder!);
    // Without a host to open it, opened is undefined and counts as a failure as well. The sentence
    // reaches the notice through onWork.
    if (!opened?.success) throw new Error(t("context:openFile.missing", "文件已删除或不可用"));
  };
  return (
    <TitledCard title={t("tabs.workingDir", "工作目录")}>
      <div className="flex items-center gap-3 py-2.5 pr-3 pl-4">
        <div className="min-w-0 flex-1">
          <div title={folder} className={cx("break-all", !folder && "text-muted")}>
            {folder ? shortenPath(folder, PATH_LENGTH) : t("profilePane.previewHints.workingDirEmpty")}
          </div>
          <p className={cx("text-sm", status === "unreachable" ? "text-warning" : "text-muted")}>
            {status === "unreachable"
              ? t("workingDir.bannerHint", "可能被移动、改名或删除，或外置盘未挂载。")
              : t("workingDir.changeDisabled", "工作目录创建后不可更换。目录无法访问时可重新选择。")}
          </p>
        </div>
        {mayChoose ? (
          <Button size="small" loading={isBusy} onClick={() => void onWork(() => relocateSpace(space.id))}>
            {t("workingDir.relocateAction", "重新选择...")}
          </Button>
        ) : (
          status === "ok" &&
          folder && (
            <Button
              size="small"
              icon={<FolderOpen size={14} aria-hidden />}
              onClick={() => void onWork(openFolder)}
            >
              {t("workingDir.open", "打开")}
            </Button>
          )
        )}
      </div>
    </TitledCard>
  );
}

interface ExecutionDeviceRowProps {
  device: Device;
  /**
   * Decides whether there is a button at all, while disabled merely greys it.
   */
  selectable?: boolean;
  selected?: boolean;
  disabled?: boolean;
  onSelect: () => void;
}

function ExecutionDeviceRow({
  device,
  selectable = false,
  selected = false,
  disabled = false,
  onSelect,
}: ExecutionDeviceRowProps) {
  const { t } = useTranslation("space");
  const { currentDevice, devices } = useDeviceStore();
  // Serves the label beside the name; whether the row can be chosen is decided by the parent.
  const isHere = isLocalControlDevice(device.id, currentDevice, devices);
  return (
    <li className="flex items-center gap-3 py-2.5 pr-3 pl-4">
      <Monitor size={16} aria-hidden className="shrink-0 text-muted" />
      <div className="min-w-0 flex-1">
        <div className="truncate">
          {device.name}
          {isHere && <span className="ml-1.5 text-sm text-muted">{t("device.thisDevice", "本机")}</span>}
        </div>
        <DeviceStatusBadge device={device} />
      </div>
      {selected && <Check size={16} aria-label={t("device.inUse", "正在使用")} className="shrink-0" />}
      {selectable && (
        <Button size="small" disabled={disabled} onClick={onSelect}>
          {t("device.use", "改用")}
        </Button>
      )}
    </li>
  );
}

function DeviceStatusBadge({ device: { status, last_seen_at: seenAt } }: { device: Device }) {
  const { t, i18n } = useTranslation("space");
  // Sign, words and colour for each status. The const assertion keeps them tuples, so that they
  // can be taken apart with their own types.
  const looks = {
    online: [<CircleDot key="sign" size={12} aria-hidden />, t("device.online", "在线"), "text-success"],
    busy: [<Spinner key="sign" size={12} />, t("device.busy", "忙碌"), "text-warning"],
    draining: [
      <CircleDashed key="sign" size={12} aria-hidden />,
      t("device.draining", "正在收尾"),
      "text-muted",
    ],
    offline: [<CircleOff key="sign" size={12} aria-hidden />, t("device.offline", "离线"), "text-muted"],
  } as const;
  const unknown = [looks.offline[0], t("device.unknown", "未知状态"), "text-muted"] as const;
  // Checks own keys, so a status named like an inherited property, such as "toString", isn't taken
  // for a known one. A status that isn't listed gets the offline sign with words of its own.
  const [sign, words, color] = Object.hasOwn(looks, status) ? looks[status as keyof typeof looks] : unknown;
  // Without a time of last contact there is no tooltip.
  return (
    <span
      title={
        seenAt &&
        t("device.lastHeartbeatTooltip", "最后心跳: {{time}}", { time: formatMoment(seenAt, i18n.language) })
      }
      className={cx("inline-flex items-center gap-1 text-sm", color)}
    >
      {sign}
      {words}
    </span>
  );
}
