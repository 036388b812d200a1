/*
 * Shows the knowledge tree as a virtual list of flattened rows, with opening, renaming, a context
 * menu, keyboard control and dragging. The loaded roots and the set of expanded ids give the
 * visible rows, and nearly everything else works on one of those rows. The focus stays on the list
 * itself, while the current row is kept in state and announced by its element id. Moves end in one
 * of two calls: nestItems puts pages below another parent, and reorderSiblings sends a new order
 * under the same one. While dragging, the same decision serves both the hint on a row and the
 * drop.
 */
import { type DragEvent, type KeyboardEvent, type MouseEvent, useId, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { KnowledgeTreeNode } from "#protocol/api/resource.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { ContextMenuEntries, type MenuAction, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { Button } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SidebarNote } from "#src/ui/sidebarRow.tsx";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { draggedItems, draggedSpaces, endEntryDrag, startEntryDrag } from "./library/dragEntries.ts";
import { type Entry, itemEntry } from "./library/entries.ts";
import { openItem, renameResource, batchDeleteResources } from "./library/entryActions.ts";
import { useResourceContextMenu } from "./library/entryMenu.tsx";
import { ResourceListLoadError } from "./library/loadError.tsx";
import { useCreateEntries } from "./library/newMenu.tsx";
import type { LibraryPlace } from "./place.ts";
import {
  canHaveChildren,
  canNestKnowledgeItem,
  type DropZone,
  findNodeByContextItemId,
  reorderSiblingIds,
  resolveDropZone,
  treeNodeToContextItem,
  type TreeRow,
  visibleRows,
} from "./tree/knowledgeTree.ts";
import { nestItems, reorderSiblings } from "./tree/treeActions.ts";
import { KnowledgeTreeRow } from "./tree/treeRow.tsx";
import { useExpanded, useKnowledgeTree } from "./tree/useKnowledgeTree.ts";

export interface KnowledgeTreeProps {
  place: LibraryPlace;
  /** The key of the tab that the person looks at. */
  activeKey: string | null;
  isInSight: boolean;
}

/**
 * The types offered for creation below a page.
 */
const PAGES = ["kivdoc", "kivdata"];

/** The person's documents and tables below each other, in the order that they gave them. */
export function KnowledgeTree({ place, activeKey, isInSight }: KnowledgeTreeProps) {
  const { t } = useTranslation(["context", "sidebar"]);
  const { organizationId, tabScopeKey } = place;
  const [isDragging, setDragging] = useState(false);
  const edit = useInlineEdit<Entry>();
  // Hands three conditions to the tree's hook as one flag: the tree is out of sight, a drag is
  // under way, or a name is being edited.
  const isHeld = !isInSight || isDragging || edit.isActive;
  const { roots, error, readAgain, readMore } = useKnowledgeTree(organizationId, isHeld);
  const [expanded, expand] = useExpanded(organizationId);
  const rows = useMemo(() => visibleRows(roots ?? [], expanded), [roots, expanded]);
  // Kept as an id rather than a position, so the mark stays with its page when rows above it open
  // or close.
  const [currentId, setCurrentId] = useState<string | null>(null);
  const [over, setOver] = useState<{ id: string | null; zone: DropZone } | null>(null);
  const [menu, setMenu] = useState<{ row: TreeRow; x: number; y: number } | null>(null);
  const list = useRef<VirtualListHandle>(null);
  const id = useId();

  // Becomes -1 when nothing is current or when the current page is hidden in a closed branch; the
  // code below has to cope with that.
  const at = rows.findIndex(({ node }) => node.id === currentId);
  const entryOf = (node: KnowledgeTreeNode) => itemEntry(treeNodeToContextItem(node, organizationId));
  const open = (node: KnowledgeTreeNode) =>
    openItem(treeNodeToContextItem(node, organizationId), tabScopeKey);
  const rename = (node: KnowledgeTreeNode) => edit.start(node.title, node.id, entryOf(node));
  const moveTo = (next: number) => {
    // Keeps the target within the list: with 5 rows, 7 leads to row 4 and -2 to row 0. An empty
    // list yields no row, and nothing happens.
    const row = rows[Math.min(rows.length - 1, Math.max(0, next))];
    if (!row) return;
    setCurrentId(row.node.id);
    list.current?.scrollTo(rows.indexOf(row));
  };

  const entriesOf = useResourceContextMenu({
    tabScopeKey,
    onOpen: (entry) => entry.kind === "item" && openItem(entry.item, tabScopeKey),
    onRename: (entry) => entry.kind === "item" && edit.start(entry.item.title, entry.id, entry),
    onTrash: (entries) => void batchDeleteResources(entries),
  });
  // New pages go below the row whose menu is open, so these entries are meant for that menu alone.
  const { entries: creations } = useCreateEntries(place, {
    spaceId: null,
    put: { parent_id: menu?.row.node.id ?? null },
    types: PAGES,
  });
  /** The place of a page to the other side of its neighbour, as by dragging it there. */
  const stepOf = ({ node, parent }: Pick<TreeRow, "node" | "parent">, step: 1 | -1): MenuEntry => {
    // Pages at the top have no parent, so their siblings are the roots.
    const ids = (parent?.children ?? roots ?? []).map((sibling) => sibling.id);
    // With a, b and c, moving b down finds c and asks for b to stand after it. Moving a up looks
    // at position -1 and finds nothing, which disables the entry.
    const neighbour = ids[ids.indexOf(node.id) + step];
    const order = neighbour && reorderSiblingIds(ids, node.id, neighbour, step < 0 ? "before" : "after");
    return (
      ids.length > 1 && {
        label: step < 0 ? t("common:up", "上移") : t("common:down", "下移"),
        disabled: !order,
        onSelect: () => void (order && reorderSiblings(organizationId, order, parent?.id ?? null)),
      }
    );
  };
  /** An action that makes a page, and opens the one above so that the new one is to be seen. */
  const showBelow = ({ id: parentId }: KnowledgeTreeNode, creation: MenuAction): MenuAction => ({
    ...creation,
    onSelect() {
      // Opens the parent before the creation starts, since a page below a closed one has no
      // visible row.
      expand(parentId, true);
      creation.onSelect?.();
    },
  });
  // Falsy entries stand for things that don't apply: the two steps are left out for an only child,
  // and moving to the top is left out for pages already there.
  const menuOf = ({ node, depth, parent }: TreeRow): MenuEntry[] => [
    ...(canHaveChildren(depth)
      ? [
          { heading: t("library.newBelow", "在其下新建") },
          ...creations.map((entry) => showBelow(node, entry)),
        ]
      : [{ heading: t("sidebar:cloudDocs.tree.maxNestingDepth", "最多嵌套 4 层，无法继续添加子文档") }]),
    "separator",
    ...entriesOf([entryOf(node)]),
    "separator",
    stepOf({ node, parent }, -1),
    stepOf({ node, parent }, 1),
    parent && {
      label: t("library.toTop", "移到最上层"),
      onSelect: () =>
        void nestItems(
          { items: [node.id], spaces: [node.space_id] },
          { parentId: null, spaceId: node.top_space_id },
        ),
    },
  ];

  // Returns the action instead of running it, so that the caller can hold back the browser's
  // default for handled keys only. Combinations with Ctrl, Meta or Alt are left to others.
  const keyAction = (event: KeyboardEvent): (() => void) | undefined => {
    if (event.ctrlKey || event.metaKey || event.altKey) return undefined;
    // Undefined without a current row; the actions that need one are then undefined too, and their
    // keys count as not handled.
    const row = rows[at];
    const isOpen = row && expanded.has(row.node.id);
    const actions: Record<string, (() => void) | undefined> = {
      // With no current row, at is -1, so the down arrow goes to row 0. The up arrow needs its own
      // case to start from the last row.
      ArrowDown: () => moveTo(at + 1),
      ArrowUp: () => moveTo(at < 0 ? rows.length - 1 : at - 1),
      Home: () => moveTo(0),
      // Below this, the right arrow opens a closed page that has children, or steps to the next
      // row if it is open. The left arrow closes an open page, or else goes to its parent.
      End: () => moveTo(rows.length - 1),
      ArrowRight: row && (() => (isOpen ? moveTo(at + 1) : expand(row.node.id, row.node.child_count > 0))),
      ArrowLeft:
        row && (() => (isOpen ? expand(row.node.id, false) : row.parent && setCurrentId(row.parent.id))),
      Enter: row && (() => open(row.node)),
      " ": row && (() => open(row.node)),
      F2: row && (() => rename(row.node)),
      Delete: row && (() => void batchDeleteResources([entryOf(row.node)])),
    };
    return actions[typedKey(event) ?? ""];
  };

  /** What letting go over this row would do. */
  const decide = (event: DragEvent, row: TreeRow): DropZone | undefined => {
    const dragged = draggedItems();
    // Nothing from a library is being dragged, for instance when it is a file from the desktop, so
    // the row offers no zone.
    if (dragged.length === 0) return undefined;
    const { top, height } = event.currentTarget.getBoundingClientRect();
    const siblings = row.parent?.children ?? roots ?? [];
    // Reordering takes exactly one dragged page with the same parent as this row, and never the
    // row itself.
    const isSibling =
      dragged.length === 1 && dragged[0] !== row.node.id && siblings.some((node) => node.id === dragged[0]);
    // One item that can't go below this row rules out nesting for the whole drag. The lookup may
    // find no node, as for things dragged in from outside the tree.
    const mayNest = dragged.every((one) =>
      canNestKnowledgeItem({ id: one, node: findNodeByContextItemId(roots ?? [], one) }, row),
    );
    // The first argument is the pointer's height within the row, from 0 at the top to 1 at the
    // bottom: 7 pixels into a row of 28 gives 0.25.
    return resolveDropZone((event.clientY - top) / height, isSibling, mayNest);
  };
  const drop = async (event: DragEvent, row: TreeRow) => {
    // Decides anew from the drop event instead of trusting the last hint, which may belong to an
    // earlier pointer position.
    const zone = decide(event, row);
    setOver(null);
    if (!zone) return;
    // Has to happen before the first await, as the browser only heeds it while the event is being
    // dispatched.
    event.preventDefault();
    event.stopPropagation();
    const dragged = draggedItems();
    if (zone === "nest") {
      // Opens the target first, so the dropped pages can be seen below it.
      expand(row.node.id, true);
      const { id: parentId, space_id: spaceId } = row.node;
      return await nestItems({ items: dragged, spaces: draggedSpaces() }, { parentId, spaceId });
    }
    const ids = (row.parent?.children ?? roots ?? []).map((node) => node.id);
    // The first dragged id exists here, because decide gives no zone for an empty drag.
    const order = reorderSiblingIds(ids, dragged[0]!, row.node.id, zone);
    if (order) await reorderSiblings(organizationId, order, row.parent?.id ?? null);
  };

  const openMenu = (event: MouseEvent, row: TreeRow) => {
    event.preventDefault();
    event.stopPropagation();
    setCurrentId(row.node.id);
    setMenu({ row, x: event.clientX, y: event.clientY });
  };
  const openMenuByKey = () => {
    // The virtual list may not have rendered the current row; without its element there is no
    // place to anchor the menu, and it stays closed.
    const box = document.getElementById(`${id}-${at}`)?.getBoundingClientRect();
    if (rows[at] && box) setMenu({ row: rows[at], x: box.left + 24, y: box.bottom });
  };

  // A failure takes over the view only before the first load; later errors leave the tree
  // standing.
  if (!roots && error) return <ResourceListLoadError isSmall error={error} onRetry={readAgain} />;
  if (!roots) return <Spinner late className="mx-auto mt-6 text-muted" />;
  if (roots.length === 0)
    return (
      <div className="px-2">
        <SidebarNote>{t("library.treeEmpty", "还没有文档和表格")}</SidebarNote>
      </div>
    );
  return (
    <>
      <VirtualList
        role="tree"
        tabIndex={0}
        aria-label={t("library.tree", "文档和表格")}
        aria-activedescendant={at < 0 ? undefined : `${id}-${at}`}
        onKeyDown={(event) => {
          // Keys also bubble up from controls inside, such as the field for a name. Without this
          // check, typing a space there would open the page.
          if (event.target !== event.currentTarget) return;
          const act = keyAction(event);
          if (!act) return;
          event.preventDefault();
          event.stopPropagation();
          act();
        }}
        onContextMenu={(event) => {
          // Only for the list itself, as with the menu key while it has the focus; rows open their
          // menu through their own handler.
          if (event.target !== event.currentTarget) return;
          event.preventDefault();
          openMenuByKey();
        }}
        items={rows}
        keyOf={({ node }) => node.id}
        rowHeight={28}
        listRef={list}
        className="flex-1 px-2 pb-2"
        listClassName="group/tree outline-none"
        after={
          readMore && (
            <Button variant="ghost" size="small" onClick={readMore} className="mt-1 ml-5">
              {t("library.more", "显示更多")}
            </Button>
          )
        }
      >
        {(row, index) => (
          <KnowledgeTreeRow
            id={`${id}-${index}`}
            row={row}
            entry={entryOf(row.node)}
            isOpen={expanded.has(row.node.id)}
            isCurrent={index === at}
            isActive={activeKey === `${row.node.node_type}:${row.node.resource_id}`}
            zone={over?.id === row.node.id ? over.zone : undefined}
            nameField={
              edit.state?.id === row.node.id
                ? edit.getInputProps((name) => renameResource(entryOf(row.node), name))
                : undefined
            }
            onToggle={() => expand(row.node.id, !expanded.has(row.node.id))}
            onOpen={() => {
              // Makes the clicked row current, so the arrow keys go on from there.
              setCurrentId(row.node.id);
              open(row.node);
            }}
            onContextMenu={(event) => openMenu(event, row)}
            onDragStart={(event) => {
              startEntryDrag(event.dataTransfer, { entries: [entryOf(row.node)], from: null, label: "" });
              setDragging(true);
            }}
            onDragEnd={() => {
              // The browser sends this after cancelled drags as well, which makes it the place to
              // clear the drag state and the hint.
              endEntryDrag();
              setDragging(false);
              setOver(null);
            }}
            onDragOver={(event) => {
              const zone = decide(event, row);
              // This event repeats even while the pointer rests. Comparing first avoids setting a
              // new object, and so rendering again, for an unchanged zone.
              if (over?.id !== row.node.id || over.zone !== zone)
                setOver(zone ? { id: row.node.id, zone } : null);
              // The browser accepts a drop only where the default is prevented, so leaving early
              // marks the row as no target.
              if (!zone) return;
              event.preventDefault();
              event.dataTransfer.dropEffect = "move";
            }}
            onDragLeave={() => setOver(null)}
            onDrop={(event) => void drop(event, row)}
          />
        )}
      </VirtualList>
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={menuOf(menu.row)} />}
      </ContextMenu>
    </>
  );
}
