import { useEffect } from "react";
import { create } from "zustand";
import { useShallow } from "zustand/react/shallow";
import type { ProfileRecord } from "#protocol/api/organization.ts";
import { latestOnly } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { normalizeProfile, type ProfileFields, type UserProfile } from "./profiles/normalize.ts";
import { OrganizationApiService } from "./organizationApi.ts";
import { onOrganizationSelected, useOrganizationStore } from "./organizationStore.ts";

export type { UserProfile };

type Profiles = Readonly<Record<string, UserProfile>>;

interface UserProfileCache {
  profiles: Profiles;
  /** The users that the server has described; hints no longer touch them. */
  authoritativeIds: ReadonlySet<string>;
  loading: ReadonlySet<string>;
  /** The server was asked for them, and has answered or could not be reached. */
  askedIds: ReadonlySet<string>;
  /** Has these people's profiles loaded. What one turn of the page asks for goes to the server together. */
  ensureProfiles(userIds: readonly string[]): void;
  /** Asks for everybody's profile again. */
  refreshProfiles(): void;
  /** What the server says, now or in a message. */
  upsertProfile(profile: ProfileFields): void;
  /** What the user's own account says: the organisation may know them by another name, and is asked. */
  learnAccount(account: ProfileFields): void;
  /** What came along with something else, to have a name until the server is asked. */
  upsertProfileHint(profile: ProfileFields): void;
  getDisplayName(userId: string): string;
  getAvatar(userId: string): string;
  reset(): void;
}

const NOBODY: ReadonlySet<string> = new Set();
const EMPTY = { profiles: {}, authoritativeIds: NOBODY, loading: NOBODY, askedIds: NOBODY };
const SHORT_ID_LENGTH = 8;

const log = createLogger("UserProfileCache");
/** An answer from before a refresh or reset is an old one. */
const generations = latestOnly();
const waiting = new Set<string>();
/** People who were asked for while the server could not be reached. */
const unanswered = new Set<string>();
let flushTimer: ReturnType<typeof setTimeout> | undefined;

/** How the people of the selected organisation show. */
export const useUserProfileCache = create<UserProfileCache>()((set, get) => ({
  ...EMPTY,

  ensureProfiles(userIds) {
    const wanted = userIds.filter((id) => id && isMissing(id));
    if (wanted.length === 0) return;
    for (const id of wanted) waiting.add(id);
    flushTimer ??= setTimeout(() => void flush());
  },

  refreshProfiles() {
    const { profiles, askedIds, loading } = get();
    const known = [...Object.keys(profiles), ...askedIds, ...loading, ...waiting];
    get().reset();
    get().ensureProfiles(known);
  },

  upsertProfile(given) {
    if (!given.id) return;
    const profile = normalizeProfile(given);
    set(({ profiles, authoritativeIds }) => ({
      profiles: withProfile(profiles, profile),
      authoritativeIds: new Set(authoritativeIds).add(profile.id),
    }));
  },

  learnAccount(account) {
    const { profiles, authoritativeIds, upsertProfileHint, ensureProfiles } = get();
    const known = profiles[account.id];
    if (authoritativeIds.has(account.id) && known && known.revision >= (account.revision ?? 0)) return;
    if (!known) upsertProfileHint(account);
    set({ authoritativeIds: new Set([...authoritativeIds].filter((id) => id !== account.id)) });
    ensureProfiles([account.id]);
  },

  upsertProfileHint(hint) {
    if (!hint.id || get().authoritativeIds.has(hint.id)) return;
    const given = Object.fromEntries(Object.entries(hint).filter(([, value]) => value !== undefined));
    set(({ profiles }) => {
      const profile = normalizeProfile({ ...profiles[hint.id], ...given, id: hint.id, revision: 0 });
      return { profiles: { ...profiles, [hint.id]: profile } };
    });
  },

  getDisplayName: (userId) => displayNameOf(get().profiles, userId),
  getAvatar: (userId) => get().profiles[userId]?.avatar ?? "",

  reset() {
    generations.cancel();
    waiting.clear();
    unanswered.clear();
    clearTimeout(flushTimer);
    flushTimer = undefined;
    set(EMPTY);
  },
}));

export const useUserProfile = (userId: string | null | undefined): UserProfile | undefined =>
  useUserProfileCache(({ profiles }) => (userId ? profiles[userId] : undefined));

/** A person's name; nothing for a moment while the server is being asked. */
export function useDisplayName(userId: string | null | undefined): string {
  useEffect(() => {
    if (userId) useUserProfileCache.getState().ensureProfiles([userId]);
  }, [userId]);
  return useUserProfileCache((cache) => shownNameOf(cache, userId));
}

export const useAvatar = (userId: string | null | undefined): string =>
  useUserProfileCache(({ profiles }) => (userId && profiles[userId]?.avatar) || "");

/** Names by id, as soon as they are known. Draws again only when one of them changes. */
export function useDisplayNames(userIds: readonly string[]): Readonly<Record<string, string>> {
  const key = userIds.join();
  useEffect(() => useUserProfileCache.getState().ensureProfiles(key.split(",")), [key]);
  return useUserProfileCache(
    useShallow((cache) =>
      Object.fromEntries(userIds.map((id) => [id, shownNameOf(cache, id)]).filter(([, name]) => name)),
    ),
  );
}

async function flush(): Promise<void> {
  flushTimer = undefined;
  const organizationId = useOrganizationStore.getState().selectedOrganization?.id;
  // they wait for one
  if (!organizationId) return;
  const userIds = [...waiting].filter(isMissing);
  waiting.clear();
  if (userIds.length === 0) return;

  const isSameGeneration = generations.watch();
  setLoading(userIds, true);
  try {
    const fetched = await OrganizationApiService.getProfiles(organizationId, userIds);
    if (isSameGeneration()) takeFetched(fetched);
  } catch (error) {
    log.error("batch fetch failed", error);
    if (isSameGeneration()) for (const id of userIds) unanswered.add(id);
  }
  if (!isSameGeneration()) return;
  setLoading(userIds, false);
  useUserProfileCache.setState(({ askedIds }) => ({ askedIds: new Set([...askedIds, ...userIds]) }));
}

function takeFetched(fetched: readonly ProfileRecord[]): void {
  useUserProfileCache.setState(({ profiles, authoritativeIds }) => ({
    profiles: fetched.map(normalizeProfile).reduce(withProfile, profiles),
    authoritativeIds: new Set([...authoritativeIds, ...fetched.map(({ id }) => id)]),
  }));
}

function isMissing(userId: string): boolean {
  const { authoritativeIds, loading } = useUserProfileCache.getState();
  return !authoritativeIds.has(userId) && !loading.has(userId);
}

function setLoading(userIds: readonly string[], isLoading: boolean): void {
  useUserProfileCache.setState(({ loading }) => {
    const next = new Set(loading);
    for (const id of userIds)
      if (isLoading) next.add(id);
      else next.delete(id);
    return { loading: next };
  });
}

/** An older copy never takes the place of a newer one. */
function withProfile(profiles: Profiles, profile: UserProfile): Profiles {
  const known = profiles[profile.id];
  return known && known.revision > profile.revision ? profiles : { ...profiles, [profile.id]: profile };
}

function shownNameOf({ profiles, askedIds }: UserProfileCache, userId: string | null | undefined): string {
  const isKnown = userId && (profiles[userId] || askedIds.has(userId));
  return isKnown ? displayNameOf(profiles, userId) : "";
}

function displayNameOf(profiles: Profiles, userId: string | null | undefined): string {
  if (!userId) return "";
  const { nickname, username } = profiles[userId] ?? {};
  return nickname || username || userId.slice(0, SHORT_ID_LENGTH);
}

/** People may carry another name in each organisation. */
function followOrganization(): void {
  let namesFrom: string | null = null;
  onOrganizationSelected((organizationId) => {
    if (!organizationId) return;
    const { refreshProfiles, ensureProfiles } = useUserProfileCache.getState();
    if (namesFrom && namesFrom !== organizationId) refreshProfiles();
    else ensureProfiles([...waiting]);
    namesFrom = organizationId;
  });
}
followOrganization();

registerResetAction("user-profile-cache", "reset", () => useUserProfileCache.getState().reset());
registerResetAction("user-profile-cache", "reconnected", () => {
  const userIds = [...unanswered];
  unanswered.clear();
  useUserProfileCache.getState().ensureProfiles(userIds);
});
