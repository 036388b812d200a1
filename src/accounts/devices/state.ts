import type { DeviceRecord } from "#protocol/api/device.ts";
import type { StoreApi } from "zustand";
import type { KnownDevices } from "./statusEvent.ts";

export type Device = DeviceRecord;

export interface DeviceState extends KnownDevices {
  /** Whether the server knows this installation as a device of the signed-in user. */
  registered: boolean;
  /** The mark that identifies this installation to the server; empty until it is registered. */
  getCurrentFingerprint(): string;
  /** Loads the devices. Never fails: what is known stays until the server answers. */
  loadDevices(organizationId?: string): Promise<void>;
  /** Makes this installation a device of the signed-in user. False when it didn't work now. */
  registerDevice(): Promise<boolean>;
  /** Follows the devices over the gateway. Once a page; further calls do nothing. */
  initGlobalWsListener(): void;
}

export type DeviceStore = Pick<StoreApi<DeviceState>, "getState" | "setState">;
