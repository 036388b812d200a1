/*
 * Searches the cells of the shown view, first as a single button and, once open, as a field with
 * its controls. What is asked for lives in the state of the surface, and each control writes a
 * changed copy of it there. A cell search made for the surface follows it and publishes the found
 * cells in a store, from which they are shown here and passed to the grid through onFound.
 */
import { ChevronDown, ChevronUp, Columns3, ListFilter, Search, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { useSurface, useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { createCellSearch, type FoundCells } from "#src/tables/data/search.ts";
import { search } from "#src/tables/data/views.ts";
import { IconButton } from "#src/ui/button.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Input } from "#src/ui/input.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { MenuEntries } from "#src/ui/menuEntries.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";

interface GridSearchProps {
  /** Called with what was found; with null when nothing is searched. */
  onFound: (found: FoundCells | null) => void;
}

/**
 * Decides between button and field. The shortcut is registered above that choice, so it works in
 * both states, but only while the pane is active.
 */
export function GridSearch({ isPaneActive, onFound }: GridSearchProps & { isPaneActive: boolean }) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const isOpen = useSurface((state) => state.search !== null);
  // Counts how often the search was opened from here. A plain flag would not change on the second
  // shortcut, and the field would not notice it.
  const [opened, setOpened] = useState(0);
  const open = () => {
    // An open search keeps its text, column and hiding of rows. Only a closed one starts out
    // blank.
    if (!isOpen) search(surface, { text: "", fieldId: null, hidesOthers: false });
    setOpened((count) => count + 1);
  };
  useShortcut({ id: "table.search", keys: "Mod+F", run: open, isEnabled: () => isPaneActive });
  if (isOpen) return <SearchField opened={opened} onFound={onFound} />;
  return (
    <IconButton size="small" label={t("toolbar.search", "搜索")} onClick={open}>
      <Search size={14} />
    </IconButton>
  );
}

/** Leads from one cell to the next in which the words stand; the other rows can be hidden. */
function SearchField({ opened, onFound }: GridSearchProps & { opened: number }) {
  const { t } = useTranslation("table");
  const surface = useTableSurface();
  const asked = useSurface((state) => state.search);
  const fields = useTable((state) => state.fields);
  // The initializer runs once per mount, so the same search and store last through all renders.
  const [cells] = useState(() => createCellSearch(surface));
  const found = useStore(cells.store);
  const input = useRef<HTMLInputElement>(null);
  // What follow returns becomes the cleanup of the effect, so it is run when the field goes away.
  useEffect(() => cells.follow(), [cells]);
  // Selects the text on each opening, so that typing replaces it. A count of 0 means the search
  // was already open when the grid was mounted, and the text is then left alone.
  useEffect(() => {
    if (opened > 0) input.current?.select();
  }, [opened]);
  // Calls the latest onFound without making it a dependency. A new function from the parent would
  // otherwise report the same result again.
  const tell = useEffectEvent(onFound);
  useEffect(() => tell(found), [found]);
  // Runs only when the field goes away, so that the grid does not keep the marks of a search that
  // is closed.
  useEffect(() => () => tell(null), []);
  // Closing sets the search to null, which this component may see before its parent takes it away.
  if (!asked) return null;

  // Null in the state is what closed means: GridSearch goes back to the button, and the cleanup
  // above reports null.
  const close = () => search(surface, null);
  const { total, current } = found;
  return (
    <div
      role="search"
      className="flex shrink-0 items-center gap-0.5 @max-[800px]/grid:order-last @max-[800px]/grid:mb-1 @max-[800px]/grid:w-full"
    >
      <Input
        ref={input}
        size="small"
        type="search"
        icon={<Search size={14} />}
        aria-label={t("toolbar.search", "搜索")}
        placeholder={t("toolbar.searchPlaceholder", "搜索…")}
        boxClassName="w-48 @max-[800px]/grid:min-w-0 @max-[800px]/grid:flex-1"
        maxLength={TABLE_LIMITS.search}
        value={asked.text}
        onChange={({ target }) => search(surface, { ...asked, text: target.value })}
        onKeyDown={(event) => {
          // Escape closes, Enter goes to the next cell and Shift+Enter to the one before. The step
          // is 1 or -1, as with the two buttons.
          const key = typedKey(event);
          if (key === "Escape") close();
          if (key === "Enter") void cells.go(event.shiftKey ? -1 : 1);
        }}
        trailing={
          asked.text.trim() && (
            <span role="status" className="text-sm text-muted tabular-nums">
              {current + 1}/{total}
            </span>
          )
        }
      />
      <IconButton
        label={t("toolbar.searchPrev", "上一处")}
        disabled={total === 0}
        onClick={() => void cells.go(-1)}
      >
        <ChevronUp size={16} />
      </IconButton>
      <IconButton
        label={t("toolbar.searchNext", "下一处")}
        disabled={total === 0}
        onClick={() => void cells.go(1)}
      >
        <ChevronDown size={16} />
      </IconButton>
      <Menu>
        <MenuTrigger>
          <IconButton
            label={t("toolbar.searchSelectFieldsTitle", "选择搜索字段")}
            pressed={asked.fieldId !== null}
          >
            <Columns3 size={16} />
          </IconButton>
        </MenuTrigger>
        <MenuContent className="max-h-72 overflow-y-auto">
          <MenuEntries
            entries={[{ id: null, name: t("toolbar.searchScopeAllFields", "全部字段") }, ...fields].map(
              ({ id, name }) => ({
                label: name,
                checked: asked.fieldId === id,
                exclusive: true,
                // The first entry has null as its id, which stands for all fields. The spread
                // keeps the text and the hiding of rows while the column changes.
                onSelect: () => search(surface, { ...asked, fieldId: id }),
              }),
            )}
          />
        </MenuContent>
      </Menu>
      <IconButton
        label={t("toolbar.searchHideNotMatchRows", "只显示匹配的行")}
        pressed={asked.hidesOthers}
        onClick={() => search(surface, { ...asked, hidesOthers: !asked.hidesOthers })}
      >
        <ListFilter size={16} />
      </IconButton>
      <IconButton label={t("toolbar.searchClose", "关闭搜索")} onClick={close}>
        <X size={16} />
      </IconButton>
    </div>
  );
}
