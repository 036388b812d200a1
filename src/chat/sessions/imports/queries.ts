import { useQuery } from "@tanstack/react-query";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { groupsOf } from "./workdirGroups.ts";

const DAY = 86_400_000;

/** What other programs on this computer have, of the last `days` or of all time. */
export function useForeignConversations(days?: number) {
  return useQuery({
    queryKey: ["foreign-conversations", days ?? "all"],
    async queryFn() {
      const { detect, scan } = norvane()?.import ?? {};
      const { sources } = (await detect?.()) ?? { sources: [] };
      const since = days === undefined ? {} : { since: new Date(Date.now() - days * DAY).toISOString() };
      const found = [];
      for (const detected of sources.filter(({ installed }) => installed)) {
        const { source, sessionCount } = detected;
        const scanned = sessionCount > 0 ? await scan?.({ source, ...since }) : undefined;
        found.push({ ...detected, groups: scanned ? groupsOf(source, scanned) : [] });
      }
      return found;
    },
    // people talk to these programs meanwhile
    staleTime: 60_000,
    // a reading that fails once fails again
    retry: false,
  });
}

/** Whether other programs have conversations here: far quicker than reading them. */
export function useExternalImportDetection(enabled: boolean): boolean {
  const { data } = useQuery({
    queryKey: ["foreign-programs"],
    queryFn: async () => (await norvane()?.import?.detect?.())?.sources ?? [],
    staleTime: Infinity,
    retry: false,
    enabled,
  });
  return data?.some(({ sessionCount }) => sessionCount > 0) ?? false;
}

export type ImportPlatformSummary = NonNullable<ReturnType<typeof useForeignConversations>["data"]>[number];

/** Conversations from other programs that lie on this computer, the newest import first. */
export function useExternalArchives(organizationId: string | undefined) {
  const version = useExternalArchiveIndexStore((state) => state.version);
  const userId = useAuthStore((state) => state.user?.id);
  return useQuery({
    queryKey: ["external-archives", userId, organizationId, version],
    queryFn: async () => {
      const archives = (await norvane()?.import?.listArchives?.(organizationId!)) ?? [];
      return archives.toSorted((one, other) => other.importedAt.localeCompare(one.importedAt));
    },
    enabled: organizationId !== undefined,
    placeholderData: (before, query) => (query?.queryKey[2] === organizationId ? before : undefined),
  });
}
