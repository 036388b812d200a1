import { useQuery } from "@tanstack/react-query";
import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { AGENT } from "#protocol/api/agent.ts";
import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { isExpertSkill } from "#protocol/skills/experts.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { useFolderWatchBatches } from "#src/code/watch.ts";
import { apiService } from "#src/services/api.ts";
import { pathBelow } from "#src/services/paths.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { resolveSpaceWorkingDir, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { refreshSkills, skillQueryKeys } from "./keys.ts";
import { localizeSkillForLanguage } from "./localize.ts";
import { mergeSkillCatalog } from "./merge.ts";
import { skillKeyOf } from "./records.ts";
import { usePendingSwitches, withPendingSwitches } from "./switches.ts";

/** What the agent carries for the person. */
export const useAgentSkillsQuery = (agentId: string | null) =>
  useQuery({
    queryKey: skillQueryKeys.carried(agentId ?? ""),
    queryFn: async () => (await apiService.call(AGENT.SKILLS(agentId!))).skills,
    enabled: agentId !== null,
  });

/** The skills in the folder of a workspace. */
function useWorkspaceSkills(spaceId: string | null) {
  const space = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId));
  // a folder of the same path on this computer is another one
  const isHere = !useRemoteViewerState(spaceId).isRemoteViewer;
  const { data } = useQuery({
    queryKey: skillQueryKeys.workspaceScan(spaceId ?? ""),
    queryFn: async () =>
      (await norvane()?.skill?.workspaceScan?.({
        organizationId: space!.organization_id,
        workspaceId: space!.id,
      })) ?? { truncated: false, skills: [] },
    enabled: space !== undefined && isHere,
  });
  const folder = resolveSpaceWorkingDir(spaceId);
  // the first batch comes at once: much may have happened since the last look
  useFolderWatchBatches(folder ? [{ id: folder, rootPath: folder }] : [], (_id, changes) => {
    const isOfSkill = (path: string) =>
      path.endsWith(SKILL_MD) || data?.skills.some(({ realpath }) => pathBelow(realpath, path) !== undefined);
    if (!changes.some(({ isGlobal, fullPath }) => isGlobal || !fullPath || isOfSkill(fullPath))) return;
    void queryClient.invalidateQueries({ queryKey: skillQueryKeys.workspaceScan(spaceId!) });
  });
  return useMemo(
    () =>
      space && {
        spaceId: space.id,
        spaceName: space.name.trim() || space.id,
        skills: (isHere && data?.skills) || [],
      },
    [space, data, isHere],
  );
}

export interface SkillCatalog {
  organizationId: string | null;
  /** The skills; nothing while they load. */
  skills: SkillRecord[] | undefined;
  error: unknown;
  refetch: () => void;
}

/**
 * All skills that there are in a workspace, or in the organisation, with what the person has on, and what their agent
 * carries. Events keep it fresh.
 */
export function useSkillsQuery(spaceId: string | null, agentId: string | null): SkillCatalog {
  const userId = useAuthStore((state) => state.user?.id);
  const selected = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  const own = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.organization_id);
  const organizationId = own ?? selected;
  const isKnown = organizationId !== null;

  const device = useQuery({
    queryKey: skillQueryKeys.device(organizationId ?? ""),
    queryFn: async () => (await norvane()!.skill!.list!({ organizationId: organizationId! })).skills,
    enabled: isKnown,
  });
  const visible = useQuery({
    queryKey: skillQueryKeys.list(organizationId ?? "", agentId),
    queryFn: () => apiService.call(SKILLS.VISIBLE(organizationId!, agentId)),
    enabled: isKnown,
  });
  // without it the list still tells everything but what the agent has
  const carried = useAgentSkillsQuery(agentId);
  const workspace = useWorkspaceSkills(spaceId);
  const pending = usePendingSwitches();
  const { language } = useTranslation("context").i18n;

  const skills = useMemo(() => {
    if (!device.data || !visible.data || (agentId && carried.isLoading)) return undefined;
    // experts have a list of their own, and stand here once the agent knows their work
    const isOffered = (key: string) =>
      !isExpertSkill(key) || carried.data?.some(({ skill_canonical_key }) => skill_canonical_key === key);
    const parts = {
      device: device.data
        .filter((skill) => isOffered(skillKeyOf(skill)))
        .map((skill) => localizeSkillForLanguage(skill, language)),
      visible: visible.data,
      carried: carried.data,
      workspace,
      userId,
    };
    return mergeSkillCatalog(parts);
  }, [device.data, visible.data, agentId, carried.isLoading, carried.data, workspace, userId, language]);
  return {
    organizationId,
    skills: useMemo(
      () => skills && withPendingSwitches(skills, agentId, pending),
      [skills, agentId, pending],
    ),
    error: device.error ?? visible.error,
    refetch: () => void refreshSkills(),
  };
}

/** The skills with files that differ here from every version, by their keys. */
export function useSkillLocalChanges(organizationId: string, skills: readonly SkillRecord[]): Set<string> {
  const skillKeys = skills.map(skillKeyOf).filter((key) => key.startsWith("user:"));
  const { data = [] } = useQuery({
    queryKey: [...skillQueryKeys.localChanges(organizationId), ...skillKeys.toSorted()],
    queryFn: async () => (await norvane()?.skill?.changed?.({ organizationId, skillKeys })) ?? [],
    enabled: skillKeys.length > 0,
  });
  return useMemo(() => new Set(data), [data]);
}

/** What everybody has published on this server. */
export const useSkillMarketQuery = (search: string, category: string) =>
  useQuery({
    queryKey: skillQueryKeys.market(search, category),
    queryFn: async () => {
      const asked = { ...(search && { q: search }), ...(category !== "all" && { category }) };
      return (await apiService.call(SKILLS.MARKET(asked))).skills;
    },
    placeholderData: (before) => before,
  });

/** The keys and values that skills have been given, masked. */
export const useSkillConfigsQuery = (organizationId: string | null) =>
  useQuery({
    queryKey: skillQueryKeys.configs(organizationId ?? ""),
    queryFn: async () => (await apiService.call(SKILLS.CONFIG_LIST(organizationId!))).configs,
    enabled: organizationId !== null,
  });

/** A skill's SKILL.md; one that others have published is read as they did, whatever lies here. */
export const useSkillContentQuery = (organizationId: string, skill: SkillRecord) =>
  useQuery({
    queryKey: skillQueryKeys.content(organizationId, skillKeyOf(skill)),
    queryFn: async () => {
      const skillKey = skillKeyOf(skill);
      if (skill.visibility && skill.visibility !== "private") {
        const query = { organization_id: organizationId };
        const { doc_content } = await apiService.call(SKILLS.PACKAGE(skillKey), { query });
        if (doc_content) return doc_content;
      }
      return (await norvane()!.skill!.readContent!({ organizationId, skillKey })).content;
    },
  });

export const useSkillVersionsQuery = (skillId: string | undefined) =>
  useQuery({
    queryKey: skillQueryKeys.versions(skillId ?? ""),
    queryFn: async () => (await apiService.call(SKILLS.VERSIONS(skillId!))).versions,
    enabled: skillId !== undefined,
  });
