import { arrayMove } from "@dnd-kit/sortable";
import { useTranslation } from "react-i18next";
import type { TableView, ViewType } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { freeName } from "#src/tables/data/freeName.ts";
import { keepView } from "#src/tables/data/keptViews.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import {
  changePersonalView,
  changeView,
  createView,
  deleteView,
  reorderViews,
  selectView,
} from "#src/tables/data/views.ts";
import { toast } from "#src/ui/toast.tsx";
import { completeConfig, firstOnCards } from "./viewSettings.ts";

/** What people do with a table's views. A refusal is told here. */
export function useViewActions() {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const { session } = surface;
  const views = useTable((state) => state.views);
  const fields = useTable((state) => state.fields);
  const tell = (change: Promise<unknown>, failed: string) =>
    void change.catch((error: unknown) => void toast.error(failureText(error, failed)));
  const show = ({ id }: TableView) => selectView(surface, id);
  const order = (ids: readonly string[], failed: string) => tell(reorderViews(session, ids), failed);

  return {
    show,
    add(type: ViewType, onMade: (view: TableView) => void) {
      const name = freeName(type === "grid" ? t("switcher.gridName", "表格视图") : t(`types.${type}`), views);
      const config = completeConfig(type, {}, fields);
      const visible_fields = firstOnCards(type, fields);
      const made = createView(session, {
        name,
        view_type: type,
        config,
        ...(visible_fields && { visible_fields }),
      });
      const open = (view: TableView) => {
        onMade(view);
        show(view);
      };
      tell(made.then(open), t("switcher.createFailedTitle", "新建视图失败"));
    },
    async rename(name: string, id: string) {
      const change = changeView(session, id, () => ({ name }));
      tell(change, t("switcher.renameFailedTitle", "重命名视图失败"));
      await change;
    },
    duplicate({ name, ...view }: TableView) {
      const made = createView(session, { ...copied(view), name: freeName(name, views) });
      tell(made.then(show), t("switcher.duplicateFailedTitle", "复制视图失败"));
    },
    toggleLock: ({ id, is_locked }: TableView) =>
      tell(
        changeView(session, id, () => ({ is_locked: !is_locked })),
        t("switcher.lockFailedTitle", "更新锁定状态失败"),
      ),
    pin: ({ id }: TableView, isPinned: boolean) => keepView(id, { isPinned }),
    /**
     * Switches a person's own view on or off. What they have set so far stays, for them alone. Switched off, it can be
     * brought back once.
     */
    togglePersonal(view: TableView) {
      show(view);
      const { personal, draft } = surface.store.getState();
      changePersonalView(surface, personal ? null : (draft ?? {}));
      if (personal && Object.keys(personal).length > 0)
        toast.info(t("switcher.sharedAgain", "已显示所有人共用的视图"), {
          action: {
            label: t("table:toolbar.undo", "撤销"),
            onClick() {
              show(view);
              changePersonalView(surface, personal);
            },
          },
        });
    },
    /** `shown`: the ids as they stand where it was dragged, `pinned` the first of them. */
    move(id: string, ontoId: string, shown?: readonly string[], pinned?: readonly string[]) {
      const ids = views.map((view) => view.id);
      const next = orderAfterDrop(ids, { id, ontoId, shown, pinned });
      if (next.some((other, place) => other !== ids[place]))
        order(next, t("changeFailed", "视图更改失败，请稍后重试"));
    },
    setFirst({ id }: TableView) {
      const others = views.map((view) => view.id).filter((other) => other !== id);
      order([id, ...others], t("switcher.setFirstFailedTitle", "设置首个视图失败"));
    },
    remove: ({ id }: TableView) =>
      tell(deleteView(session, id), t("switcher.deleteFailedTitle", "删除视图失败")),
  };
}

interface ViewDrop {
  id: string;
  ontoId: string;
  shown?: readonly string[] | undefined;
  pinned?: readonly string[] | undefined;
}

/**
 * The order for everybody after one view was dropped on another. Pinned ones stand first only for who has pinned them:
 * beside these a view comes as near as it can, next to the first or last one of its own kind.
 */
export function orderAfterDrop(
  ids: readonly string[],
  { id, ontoId, shown = ids, pinned = [] }: ViewDrop,
): string[] {
  const [from, to] = [shown.indexOf(id), shown.indexOf(ontoId)];
  if (from === to || from < 0 || to < 0) return [...ids];
  const isPinned = pinned.includes(id);
  const kind = arrayMove([...shown], from, to).filter((other) => pinned.includes(other) === isPinned);
  const place = kind.indexOf(id);
  const others = ids.filter((other) => other !== id);
  const next = kind[place + 1];
  const before = kind[place - 1];
  const at = next ? others.indexOf(next) : before ? others.indexOf(before) + 1 : ids.indexOf(id);
  return others.toSpliced(at, 0, id);
}

/** Fields of a view that belong to it alone: its copy has its own. */
const OWN = new Set(["id", "table_id", "order", "is_locked", "is_shared", "created_at", "updated_at"]);

const copied = (view: Partial<TableView>): Partial<TableView> =>
  Object.fromEntries(Object.entries(view).filter(([name]) => !OWN.has(name)));
