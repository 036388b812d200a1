/*
 * Shows the table's views as tabs and holds the state for everything that can be opened from them.
 * All tabs are laid out in a wrapping strip one line high; a hook measures how many stand in the
 * first line, and the rest are made invisible, with the current one passed to SortableViewList if
 * it is among them. Clicks, drags and renames go to the view actions, whose results come back
 * through the table's state. A right click opens the menu, from which the editor or the deletion
 * dialog can take over.
 */
import { horizontalListSortingStrategy } from "@dnd-kit/sortable";
import { Lock, Pin, Plus } from "lucide-react";
import { type MouseEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView, ViewType } from "#protocol/tables/model.ts";
import { usePinnedViews } from "#src/tables/data/keptViews.ts";
import { useSurface, useTable } from "#src/tables/data/scope.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { DndOverlayContainer, DndProvider, SortableItem } from "#src/ui/sortable.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import { useViewActions } from "./useViewActions.ts";
import { VIEW_TYPES } from "#protocol/tables/model.ts";
import { ViewEditor } from "./viewEditor.tsx";
import { SortableViewList } from "./sortableViewList.tsx";
import { ViewActionsMenu } from "./viewActionsMenu.tsx";

/**
 * One value stands for all the parts, so no two of them are open at once. It holds the view as it
 * was when the part was opened.
 */
type OpenPart =
  | { kind: "menu"; view: TableView; at: { x: number; y: number } }
  | { kind: "editor" | "deletion"; view: TableView };

/** The table's views side by side, as many as there is room for; each has a menu of its own. */
export function ViewTabs({ onExport }: { onExport: (view: TableView) => void }) {
  const { t } = useTranslation("view");
  const actions = useViewActions();
  const allViews = useTable((state) => state.views);
  const mayChange = useTable(({ rights }) => rights.views);
  const currentId = useSurface((state) => state.viewId);
  const isPersonal = useSurface(({ personal }) => personal !== null);
  const pinned = usePinnedViews(allViews.map(({ id }) => id));
  // The sort is stable and makes a copy, so pinned views come first, each group keeps the table's
  // order, and the state's own array is left alone. Views a b c d with c pinned are shown as c a b
  // d.
  const views = allViews.toSorted(
    (one, other) => Number(pinned.includes(other.id)) - Number(pinned.includes(one.id)),
  );
  const rename = useInlineEdit();
  const [open, setOpen] = useState<OpenPart | null>(null);
  // The menu does not close through this. Choosing an entry there may already have put the editor
  // or the deletion in its place, and a plain close coming after that would take it away again; so
  // the menu clears the state only while it is still the open part.
  const close = () => setOpen(null);
  const openMenu = (event: MouseEvent, view: TableView) => {
    // Keeps the browser's own menu from opening as well.
    event.preventDefault();
    setOpen({ kind: "menu", view, at: { x: event.clientX, y: event.clientY } });
  };
  // The strip holds the tabs alone and is what gets measured; the bar also spans the buttons
  // beside them, one of which may have to take the focus.
  const strip = useRef<HTMLDivElement>(null);
  const bar = useRef<HTMLElement>(null);
  // The id of a view just made here, until that view is the current one. A ref causes no render,
  // so it has to be set before the current id changes for the effect below to notice it.
  const madeId = useRef<string>(undefined);
  // whoever has made a view goes on at it, and so hears what it is called
  useEffect(() => {
    if (!madeId.current || madeId.current !== currentId) return;
    // Cleared at once, so that coming back to this view later does not move the focus again.
    madeId.current = undefined;
    // An invisible element cannot take the focus. If the new view's tab did not fit, the focus
    // goes to the first element in the bar that opens a dialog.
    const tab = bar.current!.querySelector<HTMLElement>("[aria-current=page]:not(.invisible)");
    (tab ?? bar.current!.querySelector<HTMLElement>("[aria-haspopup=dialog]"))?.focus();
  }, [currentId]);
  const shownCount = useCountInFirstLine(strip, views);

  // Tabs without room are still rendered, only invisible, since measuring needs them in the
  // layout. During a rename an input takes the tab's place, and dragging is off for all tabs.
  return (
    <nav
      ref={bar}
      aria-label={t("switcher.allViews", "全部视图")}
      className="flex min-w-0 items-center gap-0.5"
    >
      <div
        ref={strip}
        className="flex h-7 min-w-0 shrink-100 flex-wrap items-center gap-0.5 overflow-clip [overflow-clip-margin:3px]"
      >
        <DndProvider
          onDragEnd={({ active, over }) => {
            // The drop is made in the order on screen, with pinned views first, while the table
            // keeps an order of its own; the action gets both this order and the pins to work out
            // the new one. A drop over no tab changes nothing.
            const shown = views.map(({ id }) => id);
            if (over) actions.move(String(active.id), String(over.id), shown, pinned);
          }}
        >
          <DndOverlayContainer items={views} strategy={horizontalListSortingStrategy}>
            {views.map((view, index) => (
              <SortableItem
                key={view.id}
                id={view.id}
                disabled={!mayChange || view.is_locked || rename.isActive}
              >
                {({ setNodeRef, style, attributes, listeners, isDragging }) =>
                  rename.state?.id === view.id ? (
                    <input
                      {...rename.getInputProps((name, id) => actions.rename(name, id!))}
                      aria-label={t("switcher.rename", "重命名视图")}
                      maxLength={200}
                      className="h-7 w-32 rounded-control border border-line bg-surface px-1.5"
                    />
                  ) : (
                    <button
                      {...attributes}
                      {...listeners}
                      // that it stays in its place keeps nobody from opening it
                      aria-disabled={undefined}
                      ref={setNodeRef}
                      style={style}
                      type="button"
                      aria-current={view.id === currentId ? "page" : undefined}
                      className={cx(
                        "flex h-7 max-w-40 min-w-0 items-center gap-1.5 rounded-control px-2 text-sm",
                        view.id === currentId ? "bg-selected" : "text-muted hover:bg-hover",
                        isDragging && "opacity-40",
                        index >= shownCount && "invisible",
                      )}
                      onClick={() => actions.show(view)}
                      onDoubleClick={() => mayChange && !view.is_locked && rename.start(view.name, view.id)}
                      onContextMenu={(event) => openMenu(event, view)}
                    >
                      {view.is_locked ? (
                        <Lock size={14} aria-hidden />
                      ) : (
                        <ViewTypeIcon type={view.view_type} />
                      )}
                      <span className="truncate">{view.name}</span>
                      {view.id === currentId && isPersonal && (
                        <span className="text-sm whitespace-nowrap text-muted">
                          {t("switcher.personalMark", "仅自己")}
                        </span>
                      )}
                      {pinned.includes(view.id) && (
                        <Pin size={12} aria-hidden className="shrink-0 text-faint" />
                      )}
                    </button>
                  )
                }
              </SortableItem>
            ))}
          </DndOverlayContainer>
        </DndProvider>
      </div>
      {mayChange && <NewView onAdd={(type) => actions.add(type, ({ id }) => (madeId.current = id))} />}
      <SortableViewList
        hidden={views.slice(shownCount).find(({ id }) => id === currentId)}
        onMenu={openMenu}
      />

      {open?.kind === "menu" && (
        <ViewActionsMenu
          {...open}
          onClose={() => setOpen((now) => (now?.kind === "menu" ? null : now))}
          // one without a tab is renamed among its settings
          onRename={() =>
            views.indexOf(open.view) < shownCount
              ? rename.start(open.view.name, open.view.id)
              : setOpen({ kind: "editor", view: open.view })
          }
          onEdit={() => setOpen({ kind: "editor", view: open.view })}
          onDelete={() => setOpen({ kind: "deletion", view: open.view })}
          onExport={() => onExport(open.view)}
        />
      )}
      {open?.kind === "editor" && <ViewEditor view={open.view} onClose={close} />}
      <ConfirmDialog
        open={open?.kind === "deletion"}
        onOpenChange={close}
        variant="destructive"
        title={t("switcher.deleteTitle", "删除视图")}
        description={t("switcher.deleteDescription", "确定要删除视图「{{name}}」吗？此操作不可恢复。", {
          name: open?.view.name,
        })}
        confirmText={t("common:delete", "删除")}
        onConfirm={() => open && actions.remove(open.view)}
      />
    </nav>
  );
}

/** Adds a view at one press, so that it shows something; its settings can be changed afterwards. */
function NewView({ onAdd }: { onAdd: (type: ViewType) => void }) {
  const { t } = useTranslation("view");
  const label = t("switcher.new", "新建视图");
  return (
    <Menu>
      <MenuTrigger>
        <IconButton label={label}>
          <Plus size={16} />
        </IconButton>
      </MenuTrigger>
      <MenuContent>
        <MenuEntries
          entries={VIEW_TYPES.map((type) => ({
            label: t(`types.${type}`),
            icon: <ViewTypeIcon type={type} size={16} />,
            // Only the type is passed on; ViewTabs adds the view and remembers the id it gets
            // back, so that the focus can follow.
            onSelect: () => onAdd(type),
          }))}
        />
      </MenuContent>
    </Menu>
  );
}

/** How narrow a tab can get that still says which view it is. */
const LEAST_TAB_WIDTH = 56;

/** How many items have room in the first line. The others go on in lines below, where nobody sees them. */
function useCountInFirstLine(box: RefObject<HTMLElement | null>, items: readonly unknown[]): number {
  // Starts with all items as if they had room. The layout effect corrects this before the browser
  // paints, so no surplus tabs flash up.
  const [count, setCount] = useState(items.length);
  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => {
      // Takes no more children than there are items, so whatever else the box may hold after them
      // is not counted.
      const tabs = [...element.children].slice(0, items.length) as HTMLElement[];
      const top = tabs[0]?.offsetTop;
      // A tab with another top than the first one has wrapped, and its index is the number of tabs
      // before it. Tops of 0, 0, 0 and 30 give 3; if none has wrapped, the result is -1 and all
      // items count.
      const below = tabs.findIndex((tab) => tab.offsetTop !== top);
      // a pane that nobody sees has no size
      if (element.clientHeight === 0) return;
      // The first tab always stands in the first line, however narrow the box is, so wrapping
      // alone never gives 0. A box under 56 pixels is therefore treated as having room for none.
      setCount(element.clientWidth < LEAST_TAB_WIDTH ? 0 : below < 0 ? items.length : below);
    };
    measure();
    // Follows later changes of the box's width, which need not come with a render. A new list of
    // items runs the whole effect again, so the tabs are then measured anew; a count that comes
    // out the same ends there, as React skips a state set to an equal value.
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [box, items]);
  return count;
}
