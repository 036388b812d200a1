/*
 * A button opens a popover that lists the table's views, with a search field over them. Choosing a
 * row shows its view, a right click hands the view to the parent through `onMenu`, and a drag
 * hands two ids to `actions.move`. The views, their order and the rights come from the table's
 * store; the component itself keeps just whether the popover is open and what was searched. A drop
 * changes no local order, so the rows follow `views` as the store has it.
 */
import { verticalListSortingStrategy } from "@dnd-kit/sortable";
import { Check, ChevronDown, GripVertical, Lock } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { useSurface, useTable } from "#src/tables/data/scope.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";
import { DndOverlayContainer, DndProvider, SortableItem } from "#src/ui/sortable.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import { useViewActions } from "./useViewActions.ts";

interface SortableViewListProps {
  /**
   * With a view here the button bears its icon and name and a right click asks for its menu. With
   * `undefined` only the chevron is left, which is why the button then needs an `aria-label`.
   */
  hidden: TableView | undefined;
  /** Asks for what can be done with a view, as on its tab. */
  onMenu: (event: MouseEvent, view: TableView) => void;
}

/**
 * All views below each other, to be found by name and put into another order. `hidden` is the current one where it has
 * no room among the tabs.
 */
export function SortableViewList({ hidden, onMenu }: SortableViewListProps) {
  const { t } = useTranslation("view");
  const actions = useViewActions();
  const views = useTable((state) => state.views);
  // Governs dragging alone: whoever lacks this right can still search the list and choose from it.
  const mayChange = useTable(({ rights }) => rights.views);
  const currentId = useSurface((state) => state.viewId);
  const [isOpen, setIsOpen] = useState(false);
  // Held here and not left to the input, because the rows below must know whether a search is on.
  // Rows have the view's id as value and its name as keyword, so two views of the same name stay
  // two rows.
  const [searched, setSearched] = useState("");
  const label = t("switcher.allViews", "全部视图");
  // The searched text lives in this component, which outlasts the popover's content, so a choice
  // has to clear it. Otherwise the next opening would still show the filtered list.
  const choose = (view: TableView) => {
    actions.show(view);
    setIsOpen(false);
    setSearched("");
  };
  // A drop beside the list has no `over` and changes nothing. Otherwise `move` gets the two ids
  // without `shown` and `pinned`, so it works on the full common order: with a, b, c, dropping a
  // on c gives b, c, a. Dropping a view on itself leaves the order equal, and `move` then sends no
  // request.
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger>
        {/* one button for both, which keeps the focus */}
        <Button
          variant="ghost"
          title={label}
          aria-label={hidden ? undefined : label}
          onContextMenu={(event) => hidden && onMenu(event, hidden)}
          className={
            // the other views give way to the open one's name
            hidden ? "max-w-40 min-w-0 shrink-0 bg-selected @max-[400px]/bar:shrink" : "shrink-0 px-1.5"
          }
        >
          {hidden && (
            <>
              <ViewTypeIcon type={hidden.view_type} />
              <span className="truncate">{hidden.name}</span>
            </>
          )}
          <ChevronDown size={16} aria-hidden className="shrink-0" />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={label} className="flex flex-col overflow-hidden p-0">
        <Command label={label}>
          <CommandInput
            value={searched}
            onValueChange={setSearched}
            placeholder={t("switcher.searchPlaceholder", "搜索视图")}
          />
          <CommandList>
            <CommandEmpty>{t("switcher.noResult", "未找到匹配视图")}</CommandEmpty>
            <DndProvider
              onDragEnd={({ active, over }) => over && actions.move(String(active.id), String(over.id))}
            >
              <DndOverlayContainer items={[...views]} strategy={verticalListSortingStrategy}>
                {views.map((view) => {
                  // No dragging during a search, since the neighbours in sight are not the real
                  // ones. With A1, B, A2 and a search that hides B, dropping A1 on A2 would give
                  // B, A2, A1 and carry A1 past a view nobody saw. A locked view gets no handle
                  // either, whatever the rights.
                  const isMovable = mayChange && !view.is_locked && searched === "";
                  return (
                    <SortableItem key={view.id} id={view.id} disabled={!isMovable}>
                      {({ setNodeRef, style, attributes, listeners, isDragging }) => (
                        <CommandItem
                          ref={setNodeRef}
                          style={style}
                          value={view.id}
                          keywords={[view.name]}
                          className={cx("gap-2", isDragging && "opacity-60")}
                          onSelect={() => choose(view)}
                          onContextMenu={(event) => {
                            // Closed before the menu is asked for, so that list and menu do not
                            // stand open together. The searched text stays, unlike after a choice.
                            setIsOpen(false);
                            onMenu(event, view);
                          }}
                        >
                          {view.is_locked ? (
                            <Lock size={14} aria-hidden />
                          ) : (
                            <ViewTypeIcon type={view.view_type} />
                          )}
                          <span className="min-w-0 flex-1 truncate" title={view.name}>
                            {view.name}
                          </span>
                          {view.id === currentId && <Check size={14} aria-hidden />}
                          {isMovable && (
                            <span
                              {...attributes}
                              {...listeners}
                              title={t("switcher.reorderByDrag", "拖拽调整顺序")}
                              className="cursor-grab text-faint"
                            >
                              <GripVertical size={14} aria-hidden />
                            </span>
                          )}
                        </CommandItem>
                      )}
                    </SortableItem>
                  );
                })}
              </DndOverlayContainer>
            </DndProvider>
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
