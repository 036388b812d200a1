import type { StoreApi } from "zustand";
import type {
  CreateOrganizationRequest,
  OrganizationRole,
  ProfileRecord,
  UpdateOrganizationRequest,
} from "#protocol/api/organization.ts";
import type { OrganizationMember } from "../memberApi.ts";
import type { Organization } from "./normalize.ts";

export interface OrganizationValues {
  /** The organisations to which the signed-in user belongs. */
  organizations: readonly Organization[];
  /** The one the workbench is in. */
  selectedOrganization: Organization | null;
  /** The one a switch leads to, until the workbench has followed into one of its spaces. */
  pendingOrganizationId: string | null;
  /** The organisation that was opened last; outlives signing out and restarts. */
  lastOpenedOrganizationId: string | null;
  /** The user's role in the selected organisation. */
  currentUserRole: OrganizationRole | null;
  /** The members of the selected organisation. */
  members: readonly OrganizationMember[];
  isLoadingList: boolean;
  isSelecting: boolean;
  isMutating: boolean;
  isLoadingMembers: boolean;
  /** Whether any of the four above is under way. */
  isLoading: boolean;
  error: string | null;
  /** List loads that have failed since the last one that worked. */
  loadRetryCount: number;
  lastLoadError: string | null;
}

/** What changed about an organisation; absent fields stay as they are. */
export type OrganizationProfilePatch = { id: string } & Partial<
  Pick<Organization, "name" | "description" | "icon" | "settings" | "updated_at">
>;

export interface ListActions {
  /** Loads the organisations. Never fails: a failure stands in `lastLoadError` and is tried again a few times. */
  loadOrganizations(): Promise<void>;
}

export interface SelectionActions {
  /**
   * Brings the workbench into an organisation, or out of all. Never fails: it goes back instead. The other windows
   * come along, unless they are there already (`isFollowing`).
   */
  selectOrganization(
    organization: Organization | null,
    options?: { skipSpaceClear?: boolean; isFollowing?: boolean },
  ): Promise<void>;
  /** The space selection has arrived in the organisation. */
  completeOrganizationContextSwitch(organizationId: string): void;
  /** Reads an organisation again, with the user's role and rights in it. */
  refreshOrganizationAccess(organizationId: string): Promise<void>;
  clearSelection(): void;
}

export interface ChangeActions {
  createOrganization(request: CreateOrganizationRequest): Promise<Organization>;
  updateOrganization(organizationId: string, changes: UpdateOrganizationRequest): Promise<Organization>;
  applyOrganizationProfileUpdate(patch: OrganizationProfilePatch): void;
  deleteOrganization(organizationId: string): Promise<void>;
  leaveOrganization(organizationId: string): Promise<void>;
  transferOwnership(organizationId: string, newOwnerId: string): Promise<void>;
}

export interface MemberActions {
  /** Loads an organisation's members. Never fails: a failure stands in `error`. */
  loadMembers(organizationId: string): Promise<void>;
  addMember(organizationId: string, userId: string, role: OrganizationRole): Promise<void>;
  updateMemberRole(organizationId: string, userId: string, role: OrganizationRole): Promise<void>;
  removeMember(organizationId: string, userId: string): Promise<void>;
  /** Somebody in the selected organisation shows by another name or picture. */
  applyMemberProfile(profile: Pick<ProfileRecord, "id" | "nickname" | "username" | "avatar">): void;
}

export interface OrganizationQueries {
  getPersonalOrganization(): Organization | null;
  getTeamOrganizations(): Organization[];
  isPersonalContext(): boolean;
  /** Asks the server. */
  getDefaultOrganization(): Promise<Organization | null>;
  /** The organisation to act in: during a switch already the new one. */
  getEffectiveOrganization(): Organization | null;
  getEffectiveOrganizationId(): string | null;
  checkHealth(): Promise<unknown>;
}

export type OrganizationState = OrganizationValues &
  ListActions &
  SelectionActions &
  ChangeActions &
  MemberActions &
  OrganizationQueries & {
    /** Forgets the account's organisations. */
    clearAll(): void;
  };

/** What the actions work on. */
export interface OrganizationStore {
  get(): OrganizationState;
  change(patch: OrganizationPatch): void;
}

export type OrganizationPatch =
  | Partial<OrganizationValues>
  | ((state: OrganizationState) => Partial<OrganizationValues>);

export const INITIAL: OrganizationValues = {
  organizations: [],
  selectedOrganization: null,
  pendingOrganizationId: null,
  lastOpenedOrganizationId: null,
  currentUserRole: null,
  members: [],
  isLoadingList: false,
  isSelecting: false,
  isMutating: false,
  isLoadingMembers: false,
  isLoading: false,
  error: null,
  loadRetryCount: 0,
  lastLoadError: null,
};

/** Keeps `isLoading` in step with every change. */
export function organizationStore(
  set: StoreApi<OrganizationState>["setState"],
  get: () => OrganizationState,
): OrganizationStore {
  return {
    get,
    change: (patch) =>
      set((state) => {
        const changes = typeof patch === "function" ? patch(state) : patch;
        const { isLoadingList, isSelecting, isMutating, isLoadingMembers } = { ...state, ...changes };
        return { ...changes, isLoading: isLoadingList || isSelecting || isMutating || isLoadingMembers };
      }),
  };
}
