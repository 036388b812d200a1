import { AUTH } from "./auth.ts";
import { DEVICE } from "./device.ts";
import { ORGANIZATION, ORGANIZATION_INVITATION, ORGANIZATION_MEMBER } from "./organization.ts";
import { WORKSPACE } from "./workspace.ts";

/** Every path below the API base, by group and entry. */
export const ENDPOINTS = {
  AUTH,
  DEVICE,
  ORGANIZATION,
  ORGANIZATION_INVITATION,
  ORGANIZATION_MEMBER,
  WORKSPACE,
} as const;
