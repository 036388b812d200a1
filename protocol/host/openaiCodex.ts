import type { Unsubscribe } from "./envelope.ts";

/**
 * The models of the person's own ChatGPT plan. The host keeps the sign-in and speaks with the service; pages only
 * ever learn this much.
 */
export interface OpenaiCodexOperations {
  getStatus(): Promise<CodexStatus>;
  onStatusChanged(listener: () => void): Unsubscribe;
  /** Signs in with the browser. Answers once the person's browser is open. */
  loginBrowser(): Promise<void>;
  cancelLogin(): Promise<void>;
  /** Signs out on this computer; the service is told, if it can be reached. */
  logout(): Promise<void>;
}

export interface CodexStatus {
  connected: boolean;
  models: CodexModel[];
  /** Why the last sign-in has come to nothing: the person may sign in, but hasn't allowed their plan. */
  problem?: "no_plan" | "failed";
}

export interface CodexModel {
  /** The model's id in conversations; `isDeviceModel` knows it by its beginning. */
  id: string;
  displayName: string;
}

const PREFIX = "codex:";

/** Whether a model answers on one computer alone, and no server knows it. */
export const isDeviceModel = (modelId: string | null | undefined): modelId is string =>
  modelId?.startsWith(PREFIX) === true;

export const deviceModelId = (name: string): string => PREFIX + name;

/** The name of a model of this device, as its service has it. */
export const deviceModelName = (modelId: string): string => modelId.slice(PREFIX.length);

/** How much the models of a plan hold: their service doesn't say. */
export const DEVICE_MODEL_WINDOW = 272_000;
