import { isRecord } from "#src/bridge/values.ts";
import { keepParts, readSplit, splitKeys, type SplitNode } from "#src/shell/splits.ts";

/** How the terminals of one tab stand side by side. */
export interface TerminalSplitLayout {
  /** The scope of the tab, under which their sessions are filed. */
  spaceId: string;
  /** How the panes lie beside each other. The keys are those of `panes`. */
  layout: SplitNode;
  panes: Readonly<Record<string, TerminalPane>>;
  /** Where commands go that name no pane. */
  activePaneId: string;
  /** The pane that is shown alone, if one is. */
  maximizedPaneId: string | null;
}

interface TerminalPane {
  id: string;
  sessionId: string;
}

/** What storage holds of a layout, as far as it can be shown; nothing where that is no terminal at all. */
export function fixTerminalSplitLayout(stored: unknown): TerminalSplitLayout | undefined {
  if (!isRecord(stored) || !isRecord(stored["panes"])) return undefined;
  const records = stored["panes"];
  const read = readSplit(stored["layout"]);
  const layout = read && keepParts(read, (id) => isRecord(records[id]));
  if (!layout) return undefined;
  const paneIds = splitKeys(layout);
  const sessionIds = paneIds.map((id) => (records[id] as Record<string, unknown>)["sessionId"]);
  if (!sessionIds.every((sessionId) => typeof sessionId === "string" && sessionId)) return undefined;
  const { activePaneId, maximizedPaneId, spaceId } = stored;
  return {
    spaceId: String(spaceId ?? ""),
    layout,
    panes: Object.fromEntries(paneIds.map((id, at) => [id, { id, sessionId: sessionIds[at] as string }])),
    activePaneId: paneIds.find((id) => id === activePaneId) ?? paneIds[0]!,
    maximizedPaneId: paneIds.find((id) => id === maximizedPaneId) ?? null,
  };
}
