import { type DragEvent, useRef, useState } from "react";
import { isRecord, strings } from "#src/bridge/values.ts";
import {
  writeAttachmentDragData,
  writeContextDragData,
  writeSelectionDragData,
} from "#src/chat/runtime/dragData.ts";
import { fileOfItem, refOfItem } from "./addToChat.ts";
import { type Entry, isSharedEntry, nameOf } from "./entries.ts";
import { type MovedEntries, movedOf, moveItems } from "./entryActions.ts";
import { type FolderTarget, mayFill } from "../place.ts";
import { uploadDropped } from "./folderUploads.ts";

const ENTRIES = "application/x-collection-item";

/** What this window drags, and from where: the browser shows the data only to whoever gets it. */
let dragged: (MovedEntries & { from: FolderTarget | null; isShared: boolean }) | null = null;

interface EntryDrag {
  entries: readonly Entry[];
  /** The folder from which the entries come; nothing where there are several, as with hits. */
  from: FolderTarget | null;
  /** What stands for the entries when there are several. */
  label: string;
}

/** Begins to drag entries to another folder, or to an agent as what the next message is about. */
export function startEntryDrag(transfer: DataTransfer, { entries, from, label }: EntryDrag): void {
  const moved = movedOf(entries);
  dragged = { ...moved, from, isShared: entries.some(isSharedEntry) };
  transfer.setData(ENTRIES, JSON.stringify(moved));
  transfer.effectAllowed = "copyMove";
  writeForAgents(transfer, entries);
  setResourceDragImage(transfer, entries.length === 1 ? nameOf(entries[0]!) : label);
}

export function endEntryDrag(): void {
  dragged = null;
}

/** The items that this window drags now. */
export const draggedItems = (): readonly string[] => dragged?.items ?? [];

/** The spaces in which the dragged entries lie. */
export const draggedSpaces = (): readonly (string | null)[] => dragged?.spaces ?? [];

function writeForAgents(transfer: DataTransfer, entries: readonly Entry[]): void {
  const items = entries.flatMap((entry) => (entry.kind === "item" ? [entry.item] : []));
  const refs = items.flatMap((item) => refOfItem(item) ?? []);
  const files = items.filter((item) => !refOfItem(item)).map(fileOfItem);
  const [ref] = refs;
  const [file] = files;
  if (entries.length > 1 || items.length === 0)
    writeSelectionDragData(transfer, { refs, files, hasFolders: items.length < entries.length });
  else if (ref) writeContextDragData(transfer, ref);
  else if (file) writeAttachmentDragData(transfer, { ...file, type: "file", filename: file.name });
}

/** The name under the pointer, for the one frame in which the browser takes its picture. */
function setResourceDragImage(transfer: DataTransfer, label: string): void {
  const picture = document.createElement("div");
  picture.textContent = label;
  picture.ariaHidden = "true";
  picture.className =
    "fixed -top-2500 -left-2500 max-w-60 truncate rounded-control border border-line bg-raised px-2 py-1 text-foreground";
  document.body.append(picture);
  transfer.setDragImage(picture, -12, -4);
  requestAnimationFrame(() => picture.remove());
}

/** Another window, or another page, may have written it: the server judges what it names. */
function readEntries(transfer: DataTransfer): MovedEntries | null {
  try {
    const data: unknown = JSON.parse(transfer.getData(ENTRIES));
    if (!isRecord(data)) return null;
    const spaces = Array.isArray(data["spaces"]) ? data["spaces"] : [];
    return {
      items: strings(data["items"]),
      folders: strings(data["folders"]),
      spaces: spaces.filter((space) => space === null || typeof space === "string"),
    };
  } catch {
    return null;
  }
}

/** Whether something can't be dropped there: it lies there already, is that very folder, or can't lie there. */
const isNoPlace = ({ spaceId, collectionId }: FolderTarget) =>
  dragged !== null &&
  (dragged.folders.includes(collectionId ?? "") ||
    (dragged.isShared && spaceId !== null && collectionId === null) ||
    (dragged.from?.spaceId === spaceId && dragged.from.collectionId === collectionId));

/** A place that takes files from the computer and entries of the library. */
export function useCollectionDropTargets(target: FolderTarget) {
  const [isOver, setOver] = useState(false);
  /** In how many of its parts the pointer is. */
  const depth = useRef(0);
  const takes = ({ dataTransfer: { types } }: DragEvent) =>
    mayFill(target) && (types.includes("Files") || (types.includes(ENTRIES) && !isNoPlace(target)));
  const leave = () => {
    depth.current = 0;
    setOver(false);
  };
  return {
    isOver,
    dropProps: {
      onDragEnter(event: DragEvent) {
        if (!takes(event)) return;
        depth.current++;
        setOver(true);
      },
      onDragLeave(event: DragEvent) {
        if (takes(event) && --depth.current <= 0) leave();
      },
      onDragOver(event: DragEvent) {
        if (!takes(event)) return;
        event.preventDefault();
        event.stopPropagation();
        event.dataTransfer.dropEffect = event.dataTransfer.types.includes("Files") ? "copy" : "move";
      },
      onDrop(event: DragEvent) {
        leave();
        if (!takes(event)) return;
        event.preventDefault();
        event.stopPropagation();
        const entries = readEntries(event.dataTransfer);
        if (entries) void moveItems(entries, target);
        else void uploadDropped(event.dataTransfer, target);
      },
    },
  };
}
