/*
 * Connects the creation dialog to the stores, the API and the desktop bridge. Submitted values go
 * to createOrganization, which checks the limit, the device and the folder in turn before it asks
 * the store to create anything. Whatever fails on the way is thrown, turned into words by
 * creationFailure and handed back to the dialog as its error. After a success the dialog closes, a
 * toast explains what stays behind, and the new organization is opened if it isn't selected yet.
 */
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { openOrganization } from "#src/accounts/openOrganization.ts";
import { OrganizationApiService } from "#src/accounts/organizationApi.ts";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { CreateOrganizationDialog, type OrganizationFormValues } from "./createOrganizationDialog.tsx";
import { OrganizationLogoField } from "./general/logoField.tsx";
import { isNameTaken } from "./general/nameTaken.ts";

export interface CreateOrganizationDialogHostProps {
  isOpen: boolean;
  onClose: () => void;
  onCreated?: (organization: Organization) => void;
}

const log = createLogger("CreateOrganization");
/** How long it takes to read two sentences that stand beside a window full of new things. */
const READING_MS = 12_000;

/** Creates an organisation, which the workbench then is in, with a folder on this machine for its first work. */
export function CreateOrganizationDialogHost({
  isOpen,
  onClose,
  onCreated,
}: CreateOrganizationDialogHostProps) {
  const { t } = useTranslation(["organization", "settings"]);
  // Without a user the logo picker is disabled. A user id of "42" gives the logo the placeholder
  // id "pending-42".
  const userId = useAuthStore((state) => state.user?.id);
  // not `isLoading`: a list that loads in the background must not take the fields away from who is typing
  const isBusy = useOrganizationStore((state) => state.isMutating);
  /** The id of the new organisation until it is created: it has none of its own before. */
  const newOrganizationId = `pending-${userId ?? "anonymous"}`;
  const [error, setError] = useState<string | null>(null);
  const [logoUrl, setLogoUrl] = useState<string | null>(null);

  // Tells about a reached limit on opening, before anybody fills in the form. It doesn't block the
  // submission; createOrganization does that with its own check.
  useEffect(() => {
    if (!isOpen) return;
    // An answer that arrives after closing would otherwise put an error back that close has just
    // cleared, and the next opening would show it.
    let isCurrent = true;
    OrganizationApiService.getOrganizationCreatePolicy()
      .then(({ allowed, max_allowed: max }) => {
        if (isCurrent && !allowed) setError(limitText(max));
      })
      // asked again before anything is created
      .catch((reason: unknown) => log.warn("the limit is not known yet:", reason));
    return () => {
      isCurrent = false;
    };
  }, [isOpen]);

  // This component outlives a single opening, so the error and the chosen logo have to be cleared
  // by hand. The typed texts live in the dialog's own form.
  const close = () => {
    setError(null);
    setLogoUrl(null);
    onClose();
  };
  // Handles its failures itself, so the promise the dialog waits for resolves either way and the
  // fields become editable again. The dialog stays open after a failure, with the texts still in
  // it.
  const create = async (values: OrganizationFormValues) => {
    setError(null);
    try {
      const created = await createOrganization(values, logoUrl);
      onCreated?.(created);
      close();
      toast.success(t("create.created", "已创建「{{name}}」", { name: created.name }), {
        description: t("create.whatStays", "你之前的任务、文档和表格仍在个人账号中，可以随时切换回去。"),
        duration: READING_MS,
      });
      // the way in may have failed where the making did not
      if (useOrganizationStore.getState().selectedOrganization?.id !== created.id)
        void openOrganization(created.id);
    } catch (reason) {
      setError(creationFailure(reason));
    }
  };

  return (
    <CreateOrganizationDialog
      isOpen={isOpen}
      isLoading={isBusy}
      error={error}
      onClose={close}
      onSubmit={create}
      avatarSlot={
        <OrganizationLogoField
          organizationId={newOrganizationId}
          organizationName={t("create.defaultAvatarName", "组织")}
          currentLogo={logoUrl}
          disabled={isBusy || !userId}
          onLogoUploaded={(url) => {
            // Held in state until the form is sent; createOrganization then passes it on as
            // logo_url.
            setLogoUrl(url);
            toast.success(t("settings:settings.avatar.pendingCreate", "头像已裁剪，创建组织时一并生效"));
          }}
          onLogoRemoved={() => {
            setLogoUrl(null);
            toast.success(
              t("settings:settings.avatar.pendingCreateRemove", "已清除头像，创建时将不带组织头像"),
            );
          }}
        />
      }
    />
  );
}

/** A failure whose words the user can read as they are. */
class Refusal extends Error {}

/**
 * The order matters: a reached limit or an unknown device ends it before a folder is prepared on
 * this machine.
 */
async function createOrganization(
  values: OrganizationFormValues,
  logoUrl: string | null,
): Promise<Organization> {
  const { allowed, max_allowed: max } = await OrganizationApiService.getOrganizationCreatePolicy();
  if (!allowed) throw new Refusal(limitText(max));
  const fingerprint = useDeviceStore.getState().getCurrentFingerprint();
  if (!fingerprint)
    throw new Refusal(
      i18n.t("organization:create.errors.deviceRequired", "正在识别本机执行设备，请稍后再试"),
    );
  // The folder is awaited while the arguments are put together, so a failure there means that no
  // request goes out. Without a logo the settings key is left out altogether.
  return useOrganizationStore.getState().createOrganization({
    ...values,
    default_agent_device_fingerprint: fingerprint,
    default_agent_working_dir: await prepareFolder(values.name),
    default_agent_working_dir_type: "mixed",
    ...(logoUrl && { settings: { logo_url: logoUrl } }),
  });
}

async function prepareFolder(organizationName: string): Promise<string> {
  // The folder's name comes from this namespace; looked up before it is loaded, it could fall back
  // to the Chinese default.
  await loadTexts(["space"]);
  const spaceName = i18n.t("space:defaultWorkspaceName", "默认工作空间");
  // Without the bridge or this function the result is undefined, which ends in the refusal below
  // like a reported failure.
  const folder = await norvane()?.fileSystem?.ensureDefaultAgentDir?.({ organizationName, spaceName });
  // A success without a path is no use to the caller and counts as a failure.
  if (folder?.success && folder.path) return folder.path;
  log.error("no folder for the organization:", folder?.error);
  const whatFailed = i18n.t(
    "organization:create.errors.workingDirRequired",
    "默认工作空间目录准备失败，请稍后再试",
  );
  throw new Refusal(failureText(folder, whatFailed));
}

const limitText = (max: number): string =>
  i18n.t("organization:create.errors.limitExceeded", "每个用户最多可创建 {{max}} 个组织，当前已达到上限", {
    max,
  });

/**
 * A Refusal comes first, as its message is already meant for the user. Then a taken name gets its
 * own text, and the rest goes through failureText.
 */
function creationFailure(error: unknown): string {
  if (error instanceof Refusal) return error.message;
  return isNameTaken(error)
    ? i18n.t("organization:create.errors.nameConflict")
    : failureText(error, i18n.t("organization:create.errors.failed"));
}
