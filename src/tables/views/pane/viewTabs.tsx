import { arrayMove, horizontalListSortingStrategy } from "@dnd-kit/sortable";
import { ArrowLeftToLine, ChevronDown, Copy, Lock, LockOpen, Pencil, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { TableView } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { changeView, createView, removeView, reorderViews, showView } from "#src/tables/data/views.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { ContextMenuEntries, MenuEntries } from "#src/ui/menuEntries.tsx";
import { DndOverlayContainer, DndProvider, SortableItem } from "#src/ui/sortable.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";

/** The table's views side by side; each has a menu of its own. */
export function ViewTabs() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const { session } = surface;
  const views = useTable((state) => state.views);
  const mayChange = useTable(({ rights }) => rights.views);
  const currentId = useSurface((state) => state.viewId);
  const rename = useInlineEdit();
  const [menu, setMenu] = useState<{ view: TableView; at: { x: number; y: number } } | null>(null);
  const [deleted, setDeleted] = useState<TableView | null>(null);

  const tell = (change: Promise<unknown>, failed: string) =>
    change.catch((error: unknown) => void toast.error(failureText(error, failed)));
  const failed = t("changeFailed", "视图更改失败，请稍后重试");
  const saveName = (name: string, id?: string) =>
    tell(
      changeView(session, id!, () => ({ name })),
      t("switcher.renameFailedTitle", "重命名视图失败"),
    );

  const add = () =>
    tell(
      createView(session, {
        name: nameFor(t("switcher.gridName", "表格视图"), views),
        view_type: "grid",
      }).then(({ id }) => showView(surface, id)),
      t("switcher.createFailedTitle", "新建视图失败"),
    );
  const duplicate = ({ name, ...view }: TableView) =>
    tell(
      createView(session, { ...copied(view), name: nameFor(name, views) }).then((made) =>
        showView(surface, made.id),
      ),
      t("switcher.duplicateFailedTitle", "复制视图失败"),
    );
  const move = (id: string, ontoId: string) => {
    const ids = views.map((view) => view.id);
    const [from, to] = [ids.indexOf(id), ids.indexOf(ontoId)];
    if (from === to || from < 0 || to < 0) return;
    void tell(reorderViews(session, arrayMove(ids, from, to)), failed);
  };
  const setFirst = ({ id }: TableView) => {
    const others = views.map((view) => view.id).filter((other) => other !== id);
    void tell(reorderViews(session, [id, ...others]), t("switcher.setFirstFailedTitle", "设置首个视图失败"));
  };

  return (
    <nav aria-label={t("switcher.allViews", "全部视图")} className="flex min-w-0 items-center gap-0.5">
      <div className="flex min-w-0 items-center gap-0.5 overflow-clip">
        <DndProvider onDragEnd={({ active, over }) => over && move(String(active.id), String(over.id))}>
          <DndOverlayContainer items={[...views]} strategy={horizontalListSortingStrategy}>
            {views.map((view) => (
              <SortableItem
                key={view.id}
                id={view.id}
                disabled={!mayChange || view.is_locked || rename.isActive}
              >
                {({ setNodeRef, style, attributes, listeners, isDragging }) =>
                  rename.state?.id === view.id ? (
                    <input
                      {...rename.getInputProps(saveName)}
                      aria-label={t("switcher.rename", "重命名视图")}
                      maxLength={200}
                      className="h-7 w-32 rounded-control border border-line bg-surface px-1.5"
                    />
                  ) : (
                    <button
                      {...attributes}
                      {...listeners}
                      ref={setNodeRef}
                      style={style}
                      type="button"
                      aria-current={view.id === currentId ? "page" : undefined}
                      className={cx(
                        "flex h-7 max-w-40 min-w-0 shrink items-center gap-1.5 rounded-control px-2",
                        view.id === currentId ? "bg-selected font-medium" : "text-muted hover:bg-hover",
                        isDragging && "opacity-40",
                      )}
                      onClick={() => showView(surface, view.id)}
                      onDoubleClick={() => mayChange && !view.is_locked && rename.start(view.name, view.id)}
                      onContextMenu={(event) => {
                        event.preventDefault();
                        if (mayChange) setMenu({ view, at: { x: event.clientX, y: event.clientY } });
                      }}
                    >
                      {view.is_locked ? (
                        <Lock size={14} aria-hidden />
                      ) : (
                        <ViewTypeIcon type={view.view_type} />
                      )}
                      <span className="truncate">{view.name}</span>
                    </button>
                  )
                }
              </SortableItem>
            ))}
          </DndOverlayContainer>
        </DndProvider>
      </div>
      {mayChange && (
        <IconButton label={t("switcher.new", "新建视图")} onClick={() => void add()}>
          <Plus size={16} />
        </IconButton>
      )}
      <Menu>
        <MenuTrigger>
          <IconButton label={t("switcher.allViews", "全部视图")}>
            <ChevronDown size={16} />
          </IconButton>
        </MenuTrigger>
        <MenuContent className="max-h-80 overflow-y-auto">
          <MenuEntries
            entries={views.map((view) => ({
              label: view.name,
              icon: <ViewTypeIcon type={view.view_type} size={16} />,
              checked: view.id === currentId,
              exclusive: true,
              onSelect: () => showView(surface, view.id),
            }))}
          />
        </MenuContent>
      </Menu>
      {menu && (
        <ContextMenu open onClose={() => setMenu(null)} anchorPosition={menu.at} aria-label={menu.view.name}>
          <ContextMenuEntries
            entries={[
              {
                label: t("switcher.rename", "重命名视图"),
                icon: <Pencil size={16} />,
                disabled: menu.view.is_locked,
                onSelect: () => rename.start(menu.view.name, menu.view.id),
              },
              {
                label: t("switcher.duplicate", "复制视图"),
                icon: <Copy size={16} />,
                onSelect: () => void duplicate(menu.view),
              },
              {
                label: menu.view.is_locked
                  ? t("switcher.unlock", "解除锁定")
                  : t("switcher.lock", "锁定视图"),
                icon: menu.view.is_locked ? <LockOpen size={16} /> : <Lock size={16} />,
                onSelect: () =>
                  void tell(
                    changeView(session, menu.view.id, () => ({ is_locked: !menu.view.is_locked })),
                    failed,
                  ),
              },
              views[0]?.id !== menu.view.id && {
                label: t("switcher.setFirst", "设为首个视图"),
                icon: <ArrowLeftToLine size={16} />,
                disabled: menu.view.is_locked,
                onSelect: () => setFirst(menu.view),
              },
              "separator",
              {
                label: t("switcher.delete", "删除视图"),
                icon: <Trash2 size={16} />,
                danger: true,
                disabled: menu.view.is_locked || views.length < 2,
                onSelect: () => setDeleted(menu.view),
              },
            ]}
          />
        </ContextMenu>
      )}
      <ConfirmDialog
        open={deleted !== null}
        onOpenChange={() => setDeleted(null)}
        variant="destructive"
        title={t("switcher.deleteTitle", "删除视图")}
        description={t("switcher.deleteDescription", "确定要删除视图「{{name}}」吗？此操作不可恢复。", {
          name: deleted?.name,
        })}
        confirmText={t("common:delete", "删除")}
        onConfirm={async () => {
          if (deleted)
            await tell(removeView(session, deleted.id), t("switcher.deleteFailedTitle", "删除视图失败"));
        }}
      />
    </nav>
  );
}

/** Of one view alone: its copy has its own. */
const OWN = new Set(["id", "table_id", "order", "is_locked", "is_shared", "created_at", "updated_at"]);

const copied = (view: Partial<TableView>): Partial<TableView> =>
  Object.fromEntries(Object.entries(view).filter(([name]) => !OWN.has(name)));

function nameFor(base: string, views: readonly TableView[]): string {
  const taken = new Set(views.map(({ name }) => name));
  let name = base;
  for (let number = 2; taken.has(name); number++) name = `${base} ${number}`;
  return name;
}
