import { AUTH } from "./auth.ts";
import { DEVICE } from "./device.ts";
import { ORGANIZATION, ORGANIZATION_INVITATION, ORGANIZATION_MEMBER } from "./organization.ts";
import { STORAGE } from "./storage.ts";
import { LLM, MARKETPLACE, SYSTEM } from "./system.ts";
import { WORKSPACE } from "./workspace.ts";

/** Every path below the API base, by group and entry. */
export const ENDPOINTS = {
  AUTH,
  DEVICE,
  LLM,
  MARKETPLACE,
  ORGANIZATION,
  ORGANIZATION_INVITATION,
  ORGANIZATION_MEMBER,
  STORAGE,
  SYSTEM,
  WORKSPACE,
} as const;
