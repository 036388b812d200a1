/*
 * Draws the bar above a table embedded in a document: icon and name, a switcher between views, the
 * operators, and buttons to remove the table or open it in a tab. The state of the table decides
 * what is there, while hover, focus and an unsaved draft decide what is visible. The switcher
 * changes the view on the surface first and then passes the choice on to the document.
 */
import { ChevronDown, ExternalLink, Table2, Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { selectView } from "#src/tables/data/views.ts";
import { ViewOperatorBar } from "#src/tables/panels/viewOperatorBar.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { ViewTypeIcon } from "#src/ui/viewTypeIcon.tsx";
import type { TableEmbedProps } from "../tableEmbedHost.tsx";

interface EmbedHeadProps extends Pick<TableEmbedProps, "onOpenInTab" | "onDelete" | "onUpdateAttributes"> {
  name: string;
}

/** A page is read, not operated: what changes the query shows while somebody is at the table. */
export function EmbedHead({ name, onOpenInTab, onDelete, onUpdateAttributes }: EmbedHeadProps) {
  const { t } = useTranslation("kivdoc");
  const icon = useTable(({ table }) => table?.icon);
  // The operators are left out until the table is ready; name, switcher and buttons don't wait for
  // it.
  const isThere = useTable(({ status }) => status === "ready");
  const isUnsaved = useSurface(({ draft }) => draft !== null);
  // Hides by opacity and not by removal, so the bar keeps its layout and the controls can still be
  // reached by Tab, which then makes them visible. An open menu keeps them visible after the
  // pointer has left. With an unsaved draft the class is empty and they stay in sight.
  const whileThere = cx(
    !isUnsaved &&
      "opacity-0 group-focus-within/embed:opacity-100 group-hover/embed:opacity-100 has-data-[state=open]:opacity-100",
  );
  // The button for removal exists only where onDelete is given. Both callbacks are wrapped so that
  // they are called without the click event.
  return (
    <div className="flex h-8 min-w-0 items-center gap-1 select-none" data-drag-handle="">
      {icon ? <span aria-hidden>{icon}</span> : <Table2 size={16} aria-hidden className="text-muted" />}
      <span className="ml-1 min-w-0 truncate font-semibold" title={name}>
        {name || t("context:label.untitledTable", "未命名表格")}
      </span>
      <EmbedViewSwitcher onUpdateAttributes={onUpdateAttributes} />
      <div className={cx("@container/grid flex min-w-0 flex-1 justify-end overflow-clip", whileThere)}>
        {isThere && <ViewOperatorBar />}
      </div>
      {onDelete && (
        <IconButton
          label={t("kivdataBlock.delete", "从文档中移除")}
          className={whileThere}
          onClick={() => onDelete()}
        >
          <Trash2 size={16} />
        </IconButton>
      )}
      <IconButton label={t("kivdataBlock.openInTab", "在新标签中打开")} onClick={() => onOpenInTab()}>
        <ExternalLink size={16} />
      </IconButton>
    </div>
  );
}

/** Chooses the view that a document shows, for everybody who reads it; for those who can't change that, only here. */
function EmbedViewSwitcher({ onUpdateAttributes }: Pick<EmbedHeadProps, "onUpdateAttributes">) {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const views = useTable((state) => state.views);
  const currentId = useSurface((state) => state.viewId);
  const current = views.find(({ id }) => id === currentId);
  // There is nothing to choose with a single view, and nothing to name while the current id
  // matches none of the views.
  if (!current || views.length < 2) return null;
  return (
    <Menu>
      <MenuTrigger>
        <Button variant="ghost" className="max-w-48 min-w-0 text-muted">
          <span className="truncate">{current.name}</span>
          <ChevronDown size={14} aria-hidden />
          <span className="sr-only">{t("switcher.allViews", "全部视图")}</span>
        </Button>
      </MenuTrigger>
      <MenuContent className="max-h-80 overflow-y-auto">
        <MenuEntries
          entries={views.map(({ id, name, view_type }) => ({
            label: name,
            icon: <ViewTypeIcon type={view_type} size={16} />,
            checked: id === currentId,
            exclusive: true,
            // The surface changes for this reader in any case. The document's attribute follows
            // only if a callback was given, and that is what separates a choice for everybody from
            // one that holds only here.
            onSelect() {
              selectView(surface, id);
              onUpdateAttributes?.({ viewId: id });
            },
          }))}
        />
      </MenuContent>
    </Menu>
  );
}
