/*
 * Offers a button that starts a new workspace on this machine, or opens a menu of devices if
 * others can host one too. The other devices count only while the organisation's "daemon_control"
 * service is switched on. Both ways open the create dialog through its store and pass onCreated
 * along, so nothing is created here and the new id arrives by that callback.
 */
import { Laptop, Monitor, Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import {
  type AccountDevice,
  canHostWorkspaces,
  useAccountDevicesQuery,
} from "#src/accounts/accountDevices.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { useSelectedOrganizationId } from "#src/accounts/organizationStore.ts";
import { useOrganizationServiceSwitch } from "#src/accounts/organizationServiceSwitch.ts";
import { createLogger } from "#src/services/log.ts";
import { useCreateSpaceDialogStore } from "#src/spaces/useCreateSpaceDialogStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";
import { DeviceStatusBadge, remoteDeviceStatus } from "./deviceStatus.tsx";

const log = createLogger("AgentWorkspacePicker");

interface AddWorkspaceButtonProps {
  disabled: boolean;
  onCreated: (workspaceId: string) => void;
}

/** Makes a workspace here, or on another of the person's devices. */
export function AddWorkspaceButton({ disabled, onCreated }: AddWorkspaceButtonProps) {
  const { t } = useTranslation(["kivchat", "context"]);
  const organizationId = useSelectedOrganizationId();
  const { enabled } = useOrganizationServiceSwitch("daemon_control", organizationId);
  const currentDevice = useDeviceStore((state) => state.currentDevice);
  // Until the devices have arrived the list is empty, so the button starts as the plain one and
  // becomes a menu afterwards.
  const { data: devices = [] } = useAccountDevicesQuery({ enabled });
  // The switch is asked here as well as in the query, so devices from an earlier answer aren't
  // offered once it is off. This device is left out because the menu has an entry of its own for
  // it.
  const others = enabled
    ? devices.filter(
        (device) => canHostWorkspaces(device) && device.installation_id !== currentDevice?.fingerprint,
      )
    : [];
  // Read once without subscribing: only the actions are needed, and changes in that store needn't
  // render the button again.
  const { openCreate, openCreateForDaemon } = useCreateSpaceDialogStore.getState();

  const createHere = () => {
    log.info("open local workspace create from picker");
    openCreate(onCreated);
  };
  // The device goes by its installation id, the same one that sets it apart from this device
  // above; the name is only for show.
  const createOn = (device: AccountDevice) => {
    const { installation_id: installationId, presence } = device;
    log.info("open remote workspace create from picker", { installationId, presence: presence?.state });
    openCreateForDaemon(installationId, nameOf(device), onCreated);
  };
  // A name of nothing but spaces is empty after trimming, and || then falls back to the device id,
  // which ?? would not do.
  const nameOf = ({ name, device_id }: AccountDevice) =>
    t("addRemoteWorkspace", "{{device}}", { device: name?.trim() || device_id });

  // With other devices around the button has no click handler, since it serves as the menu's
  // trigger; with one, a click would open the create dialog as well as the menu.
  const button = (
    <IconButton
      label={t("addWorkspace", "添加工作空间")}
      disabled={disabled}
      onClick={others.length === 0 ? createHere : undefined}
    >
      <Plus size={16} />
    </IconButton>
  );
  if (others.length === 0) return button;
  return (
    <Menu>
      <MenuTrigger>{button}</MenuTrigger>
      <MenuContent align="end">
        <MenuItem icon={<Laptop />} onSelect={createHere}>
          {t("addLocalWorkspace", "本机工作空间")}
        </MenuItem>
        {others.map((device) => (
          <MenuItem
            key={device.installation_id}
            icon={<Monitor />}
            suffix={
              <DeviceStatusBadge
                status={remoteDeviceStatus(nameOf(device), device.presence?.state === "offline", t)}
              />
            }
            onSelect={() => createOn(device)}
          >
            {nameOf(device)}
          </MenuItem>
        ))}
      </MenuContent>
    </Menu>
  );
}
