import { create } from "zustand";
import type { ImportReport, ImportSessionRef, ImportSource } from "#protocol/host/import.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { delay } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { createSpace } from "#src/spaces/createSpace.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import {
  type ImportWorkdirGroup,
  matchExistingWorkspace,
  outerFirst,
  workdirDisplayName,
} from "./workdirGroups.ts";

export interface ImportJobState {
  jobId: string | null;
  state: "idle" | "running" | "completed" | "cancelled" | "error";
  overall: { done: number; total: number };
  /** Why the import didn't even begin. */
  error: string | null;
  report: ImportReport | null;
  /** The workspace whose conversations come over right now. */
  currentWorkspace: string | null;
  /** The workspaces into which conversations have come over. */
  seenWorkspaces: readonly string[];
  reset(): void;
}

/** One import at a time; it goes on while the person is elsewhere in the window. */
export const useImportJobStore = create<ImportJobState>()((set, _, store) => ({
  jobId: null,
  state: "idle",
  overall: { done: 0, total: 0 },
  error: null,
  report: null,
  currentWorkspace: null,
  seenWorkspaces: [],
  reset: () => set(store.getInitialState()),
}));

registerStoreReset("import-job", useImportJobStore);

const POLL_MS = 900;

/** Brings the conversations of these groups over. Folders that nobody works in yet get a workspace each. */
export async function startJob(organizationId: string, groups: readonly ImportWorkdirGroup[]): Promise<void> {
  const jobId = crypto.randomUUID();
  const total = groups.reduce((sum, { sessions }) => sum + sessions.length, 0);
  const { reset } = useImportJobStore.getState();
  reset();
  const change = (changes: Partial<ImportJobState>) => {
    const isCurrent = useImportJobStore.getState().jobId === jobId;
    if (isCurrent) useImportJobStore.setState(changes);
    return isCurrent;
  };
  useImportJobStore.setState({ jobId, state: "running", overall: { done: 0, total } });
  try {
    const bySource = new Map<ImportSource, ImportSessionRef[]>();
    const names: string[] = [];
    for (const { source, cwd, isRepository, sessions } of outerFirst(groups)) {
      if (!change({ currentWorkspace: cwd && workdirDisplayName(cwd) })) return;
      const workspaceId = await workspaceFor(organizationId, cwd, isRepository);
      const refs = sessions.map(({ sourceSessionId }) => ({ sourceSessionId, workspaceId }));
      bySource.set(source, [...(bySource.get(source) ?? []), ...refs]);
      names.push(...refs.map(() => cwd && workdirDisplayName(cwd)));
    }
    if (useImportJobStore.getState().state !== "running") return;
    const sources = [...bySource].map(([source, sessionRefs]) => ({ source, sessionRefs }));
    const { run, status } = norvane()?.import ?? {};
    if (!run || !status)
      throw new Error(i18n.t("import:conversations.notReady", "导入服务尚未就绪，请稍后重试"));
    await run({ jobId, sources, options: { targetOrganizationId: organizationId } });
    for (;;) {
      const now = await status({ jobId });
      // a host that has started anew knows nothing of it
      if (!now) throw new Error(i18n.t("import:conversations.interrupted", "Norvane 已重新启动，导入中断"));
      const { state, progress: overall, report } = now;
      const seenWorkspaces = [...new Set(names.slice(0, overall.done).filter(Boolean))];
      const currentWorkspace = names[overall.done] ?? null;
      if (!change({ state, overall, report, currentWorkspace, seenWorkspaces })) return;
      if (state !== "running") break;
      await delay(POLL_MS);
    }
  } catch (error) {
    change({ state: "error", error: (error as Error).message });
  }
  useExternalArchiveIndexStore.getState().bump();
}

export async function cancelJob(): Promise<void> {
  const { jobId } = useImportJobStore.getState();
  if (jobId) await norvane()?.import?.cancel?.({ jobId });
}

/** Takes back what the last import brought, but for what somebody goes on from already. */
export async function discardJob(): Promise<void> {
  const { jobId, reset } = useImportJobStore.getState();
  if (jobId) await norvane()?.import?.discard?.({ jobId });
  useExternalArchiveIndexStore.getState().bump();
  reset();
}

/**
 * Makes a workspace for imported conversations. Where it works, others may have to be asked about the folder: that is
 * due with the first task there.
 */
async function workspaceFor(organizationId: string, cwd: string, isRepository: boolean): Promise<string> {
  const spaces = workspacesHere(organizationId);
  const known = cwd
    ? matchExistingWorkspace(cwd, spaces)
    : (spaces.find(({ is_default }) => is_default) ?? spaces[0]);
  if (known) return known.id;
  const installationId = useDeviceStore.getState().currentDevice?.fingerprint;
  if (!installationId)
    throw new Error(i18n.t("import:conversations.notReady", "导入服务尚未就绪，请稍后重试"));
  const folder = cwd ? { path: cwd, type: isRepository ? ("code" as const) : ("mixed" as const) } : undefined;
  const name = cwd ? workdirDisplayName(cwd) : i18n.t("sidebar:primaryNav.externalHistory", "外部历史");
  return createSpace({ organizationId, installationId, name, folder });
}

/** Other devices have other folders of the same name. */
export function workspacesHere(organizationId: string) {
  const deviceId = useDeviceStore.getState().currentDevice?.id;
  return workspacesOf(useSpaceStore.getState().spaces, organizationId).filter(
    ({ device_id }) => !deviceId || device_id === deviceId,
  );
}
