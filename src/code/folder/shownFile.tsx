import { useState } from "react";
import { type ContextTabItem, contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import type { TextRequest } from "#src/files/textEditor.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";

export interface ShownFileProps {
  path: string;
  rootPath: string;
  /** Whether there is nothing to read yet: then the file shows as it is written. */
  isNew?: boolean;
  request?: TextRequest | undefined;
  /** The name of this place, where the file shows several times: each remembers a place of its own. */
  place?: string;
  context: TabContext;
  isPaneActive: boolean;
}

/** A file within another pane, as it looks in a tab of its own. */
export function ShownFile({
  path,
  rootPath,
  isNew = false,
  request,
  place = "",
  context,
  isPaneActive,
}: ShownFileProps) {
  const [tab] = useState((): ContextTabItem => ({
    tabKey: contextRegistry.buildTabKey("file", path) + place,
    type: "file",
    id: path,
    title: fileNameOf(path),
    meta: { artifact_kind: "local_file", path, working_dir: rootPath, ...(isNew && { line: 1 }) },
  }));
  const shown = request ? { ...tab, meta: { ...tab.meta, request } } : tab;
  return (
    <ErrorBoundary variant="region">
      <LateParts fallback={<Spinner late size={20} className="m-auto text-muted" />}>
        {contextRegistry
          .getHandler("file")
          ?.renderPane(shown, { ...context, isPaneActive, isGroupActive: isPaneActive, isVisible: true })}
      </LateParts>
    </ErrorBoundary>
  );
}
