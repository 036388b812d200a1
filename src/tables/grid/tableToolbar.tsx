import { Plus, Redo2, Search, Undo2 } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { search } from "#src/tables/data/views.ts";
import { ViewOperatorBar } from "#src/tables/panels/viewOperatorBar.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { useTableUndoRedo } from "./host/useTableUndoRedo.ts";

interface TableToolbarProps {
  isPaneActive: boolean;
  /** What stands in place of what the view asks for. */
  children?: ReactNode;
  /** The field for a search. Without it, there is one that leaves only the records in which something was found. */
  searchField?: ReactNode;
  onAdd: () => void;
}

/** What the view asks for; at the right what concerns all of its records. */
export function TableToolbar({ isPaneActive, children, searchField, onAdd }: TableToolbarProps) {
  const { t } = useTranslation("table");
  const mayChange = useTable(({ rights }) => rights.records);
  return (
    <div className="@container/grid shrink-0 px-3 select-none">
      {/* what has no room beside the others goes on in a line below */}
      <div className="group/bar flex min-h-9 flex-wrap items-center gap-x-2 @max-[480px]/grid:-mx-2 @max-[480px]/grid:gap-x-0.5">
        {/* beside an open search it is as narrow as its own room, not as the whole bar */}
        <div className="flex min-w-0 flex-1 items-center overflow-clip [overflow-clip-margin:3px] group-has-[input]/bar:@container/grid">
          {children || <ViewOperatorBar />}
        </div>
        {searchField ?? <RecordSearch isPaneActive={isPaneActive} />}
        {mayChange && <UndoButtons isPaneActive={isPaneActive} />}
        {mayChange && (
          <Button
            variant="quiet"
            size="small"
            icon={<Plus size={14} />}
            aria-label={t("toolbar.addRecord", "添加记录")}
            className="@max-[680px]/grid:px-1.5"
            onClick={onAdd}
          >
            <span className="@max-[680px]/grid:hidden">{t("toolbar.addRecord", "添加记录")}</span>
          </Button>
        )}
      </div>
    </div>
  );
}

/** The keys for undoing alone, for a view without its bar. */
export function UndoKeys({ isPaneActive }: { isPaneActive: boolean }) {
  useTableUndoRedo(isPaneActive);
  return null;
}

function UndoButtons({ isPaneActive }: { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const { canUndo, canRedo, isBusy } = useTable((state) => state.undo);
  const go = useTableUndoRedo(isPaneActive);
  return (
    <>
      <IconButton
        size="small"
        label={t("toolbar.undo", "撤销")}
        disabled={!canUndo || isBusy}
        onClick={() => void go("undo")}
      >
        <Undo2 size={14} />
      </IconButton>
      <IconButton
        size="small"
        label={t("toolbar.redo", "重做")}
        disabled={!canRedo || isBusy}
        onClick={() => void go("redo")}
      >
        <Redo2 size={14} />
      </IconButton>
    </>
  );
}

const TYPING_MS = 250;

function RecordSearch({ isPaneActive }: { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const asked = useSurface((state) => state.search);
  const [typed, setTyped] = useState(asked?.text ?? "");
  const isOpen = asked !== null;
  const open = () => {
    setTyped("");
    search(surface, { text: "", fieldId: null, hidesOthers: true });
  };
  useShortcut({
    id: "table.search",
    keys: "Mod+F",
    run: () => !isOpen && open(),
    isEnabled: () => isPaneActive,
  });
  useEffect(() => {
    if (!isOpen) return undefined;
    const timer = setTimeout(
      () => search(surface, { text: typed, fieldId: null, hidesOthers: true }),
      TYPING_MS,
    );
    return () => clearTimeout(timer);
  }, [surface, isOpen, typed]);
  if (!isOpen)
    return (
      <IconButton size="small" label={t("toolbar.search", "搜索")} onClick={open}>
        <Search size={14} />
      </IconButton>
    );
  return (
    <Input
      size="small"
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked for it
      autoFocus
      type="search"
      icon={<Search size={14} />}
      aria-label={t("toolbar.search", "搜索")}
      placeholder={t("toolbar.searchPlaceholder", "搜索…")}
      boxClassName="w-48 @max-[480px]/grid:order-last @max-[480px]/grid:mb-1 @max-[480px]/grid:w-full"
      maxLength={TABLE_LIMITS.search}
      value={typed}
      onChange={({ target }) => setTyped(target.value)}
      onEscape={() => search(surface, null)}
      onBlur={() => !typed.trim() && search(surface, null)}
    />
  );
}
