import type { DragEvent } from "react";
import { isRecord, text } from "#src/bridge/values.ts";
import type { TabPosition } from "./session.ts";

/** What the browser carries along with the tab of an open file. */
export const EDITOR_TAB_TYPE = "application/x-norvane-editor-tab";

export interface EditorTabDrag {
  filePath: string;
  sourceGroupId: string;
}

export function parseEditorTab(transfer: Pick<DataTransfer, "getData">): EditorTabDrag | undefined {
  try {
    const data: unknown = JSON.parse(transfer.getData(EDITOR_TAB_TYPE));
    const [filePath, sourceGroupId] = isRecord(data)
      ? [text(data["filePath"]), text(data["sourceGroupId"])]
      : [];
    return filePath && sourceGroupId ? { filePath, sourceGroupId } : undefined;
  } catch {
    return undefined;
  }
}

/** Where a dragged tab would come to stand in a strip. */
export interface InsertionTarget {
  targetFilePath: string;
  position: TabPosition;
}

/** Where a dragged tab goes: before the first one whose middle lies behind the pointer, else after the last one. */
export function insertionTarget(
  tabs: readonly { path: string; left: number; width: number }[],
  x: number,
): InsertionTarget | undefined {
  const next = tabs.find(({ left, width }) => x < left + width / 2);
  if (next) return { targetFilePath: next.path, position: "before" };
  const last = tabs.at(-1);
  return last && { targetFilePath: last.path, position: "after" };
}

/** Has a dragged tab show alone, without its buttons. */
export function setTabDragImage({ dataTransfer }: DragEvent, tab: HTMLElement): void {
  if (typeof dataTransfer.setDragImage !== "function") return;
  const image = tab.cloneNode(true) as HTMLElement;
  for (const button of image.querySelectorAll("button:not([role=tab])")) button.remove();
  const { offsetWidth: width, offsetHeight: height } = tab;
  Object.assign(image.style, {
    position: "fixed",
    left: "-10000px",
    top: "-10000px",
    width: `${width}px`,
    opacity: "0.92",
    background: "hsl(var(--raised))",
    border: "1px solid hsl(var(--border))",
    borderRadius: "4px",
    boxShadow: "0 8px 20px rgb(0 0 0 / 20%)",
    pointerEvents: "none",
  });
  document.body.append(image);
  dataTransfer.setDragImage(image, Math.min(24, width / 2), height / 2);
  requestAnimationFrame(() => image.remove());
}
