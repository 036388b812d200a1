import { parseResourcePointer, serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { resourceRouter } from "#src/opening/resourceRouter.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { openProject, useProjectStore } from "#src/spaces/useProjectStore.ts";
import { toast } from "#src/ui/toast.tsx";

const PREFIX = "project:";

/** What is open beside a project's page. */
export const projectScopeKey = (projectId: string) => `${PREFIX}${projectId}`;

/** The project to which a scope belongs; nothing for another scope. */
export const scopeProjectId = (scopeKey: string): string | null =>
  scopeKey.startsWith(PREFIX) ? scopeKey.slice(PREFIX.length) : null;

/** Opens something that lies in the project, beside its page, from anywhere in the window. */
export async function openInProject(
  projectId: string,
  { type, id, title }: { type: string; id: string; title: string },
): Promise<void> {
  if (useProjectStore.getState().selectedProjectId !== projectId) openProject(projectId);
  const pointer = parseResourcePointer(
    serializeSelfFormat({ type: contextRegistry.normalizeBackendType(type), id, meta: { title } }),
  );
  const answer = await resourceRouter.open(projectId, pointer, { tabScopeKey: projectScopeKey(projectId) });
  if (answer.outcome === "error") toast.error(answer.errorMessage);
}
