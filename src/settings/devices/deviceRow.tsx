/*
 * Renders one device of the account as a list row with its kind, status, details and the names of
 * its workspaces. Kind and status are looked up in tables that pair each known value with its
 * looks and text, with a fallback for the rest. The workspace names come from the stores of
 * organisations and spaces, so the row follows their changes. Where the device can host
 * workspaces, a button opens the dialog for creating one there.
 */
import { Cloud, type LucideIcon, Monitor, MonitorSmartphone, Server, Smartphone } from "lucide-react";
import { useTranslation } from "react-i18next";
import { type AccountDevice, canHostWorkspaces } from "#src/accounts/accountDevices.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Badge, type BadgeProps } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { detailsOf, lastSeenOf, nameOf } from "./deviceTexts.ts";

export function DeviceRow({ device }: { device: AccountDevice }) {
  const { t, i18n } = useTranslation("settings");
  // A device without a kind, or with one that KINDS doesn't list, still gets an icon and a badge.
  const kind = KINDS[device.kind ?? ""] ?? OTHER_KIND;
  // Missing presence counts as unknown, not as offline.
  const status = STATUSES[device.presence?.state ?? ""] ?? UNKNOWN_STATUS;
  const name = nameOf(t, device);
  // resolvedLanguage is the language whose texts are really in use; it can be undefined, and then
  // the requested one serves. List and last-seen time get the same language.
  const language = i18n.resolvedLanguage ?? i18n.language;
  const workspaces = useWorkspaceNames(device.device_id, language);
  // An empty string of workspaces leaves out the whole paragraph. The names were matched by
  // device_id, but the button hands on the installation_id; the two are not interchangeable.
  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-2 px-4 py-3">
      <span className="flex size-8 shrink-0 items-center justify-center rounded-control bg-hover text-muted">
        <kind.Icon size={16} aria-hidden />
      </span>
      <div className="min-w-48 flex-1">
        <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <span className="min-w-0 truncate font-semibold" title={name}>
            {name}
          </span>
          <Badge>{t(kind.textKey)}</Badge>
          <Badge tone={status.tone}>{t(status.textKey)}</Badge>
        </div>
        <div className="flex flex-wrap gap-x-3 text-sm text-muted tabular-nums">
          <span>{detailsOf(t, device)}</span>
          <span>{lastSeenOf(t, device, language)}</span>
        </div>
        {workspaces && (
          <p className="text-sm text-muted">
            {t("accountDevices.workspaces", "工作空间：{{names}}", { names: workspaces })}
          </p>
        )}
      </div>
      {canHostWorkspaces(device) && (
        <Button
          size="small"
          className="ml-auto"
          onClick={() => void createWorkspaceOn(device.installation_id, name)}
        >
          {t("accountDevices.createWorkspace", "创建工作空间")}
        </Button>
      )}
    </li>
  );
}

/** The names of a device's workspaces in the organisation that the workbench is in. */
function useWorkspaceNames(deviceId: string, language: string): string {
  // The selector returns the id itself, so the row renders again only when that id changes, not at
  // each change in the store.
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const spaces = useSpaceStore((state) => state.spaces);
  // Comes after both store hooks, because React needs the same hooks in the same order at each
  // render.
  if (!organizationId) return "";
  const names = workspacesOf(spaces, organizationId)
    .filter((space) => space.device_id === deviceId)
    .map((space) => space.name);
  // Joins the names as the language does, in English for example "A, B, and C". No names give an
  // empty string, the same as no organisation.
  return new Intl.ListFormat(language, { type: "conjunction" }).format(names);
}

/** The dialog belongs to the spaces, and comes with the first press. */
async function createWorkspaceOn(installationId: string, deviceName: string): Promise<void> {
  // Loaded on demand, so the row doesn't pull in the dialog's store at the start; further presses
  // get the module already loaded.
  const { useCreateSpaceDialogStore } = await import("#src/spaces/useCreateSpaceDialogStore.ts");
  useCreateSpaceDialogStore.getState().openCreateForDaemon(installationId, deviceName);
}

interface Kind {
  Icon: LucideIcon;
  textKey: TextKey;
}

/**
 * Partial makes a lookup possibly undefined for the type checker, so whoever reads the table has
 * to provide the fallback. A new kind needs an entry here and its text in the settings namespace.
 */
const KINDS: Partial<Record<string, Kind>> = {
  electron: { Icon: Monitor, textKey: "settings:accountDevices.types.electron" },
  daemon: { Icon: Server, textKey: "settings:accountDevices.types.daemon" },
  mobile: { Icon: Smartphone, textKey: "settings:accountDevices.types.mobile" },
  sandbox: { Icon: Cloud, textKey: "settings:accountDevices.types.sandbox" },
};
const OTHER_KIND: Kind = { Icon: MonitorSmartphone, textKey: "settings:accountDevices.types.unknown" };

interface Status {
  tone: BadgeProps["tone"];
  textKey: TextKey;
}

/**
 * The keys are compared exactly with presence.state; another spelling ends up as UNKNOWN_STATUS.
 */
const STATUSES: Partial<Record<string, Status>> = {
  online: { tone: "success", textKey: "settings:accountDevices.status.online" },
  offline: { tone: "muted", textKey: "settings:accountDevices.status.offline" },
};
/**
 * The warning tone sets it apart from the muted badge of a device known to be offline.
 */
const UNKNOWN_STATUS: Status = {
  tone: "warning",
  textKey: "settings:accountDevices.status.unknown",
};
