/*
 * Lets a person search paged records, pick some and hand the whole selection to `onConfirm`. The
 * typed words go trimmed to `useRecordPages`, whose rows fill a virtual list; focus can stay in
 * the search field, where the arrow keys move a highlight by index. Picks live apart from the
 * loaded rows, in a map by record id, so they outlast a new search and can be listed alone.
 * `ListEnd`, drawn after the rows, turns the state of the load into a skeleton, a retry, an empty
 * notice or a mark that pulls the next page.
 */
import { Plus, Search } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useId, useRef, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import { Button } from "./button.tsx";
import { Checkbox } from "./choice.tsx";
import { cx } from "./className.ts";
import { Dialog, DialogContent, DialogTitle } from "./dialog.tsx";
import { EmptyState } from "./emptyState.tsx";
import { typedKey } from "./ime.ts";
import { Input } from "./input.tsx";
import { useKitTexts } from "./kitTexts.ts";
import { type LoadRecords, useRecordPages } from "./link/recordPages.ts";
import { LinkRecordPreviewPanel } from "./link/recordPreview.tsx";
import { cellWidth, type LinkRecord, type LinkRecordField, LinkRecordRow } from "./link/recordRow.tsx";
import { ListRowsSkeleton } from "./skeleton.tsx";
import { StatusNotice } from "./notices.tsx";
import { VirtualList, type VirtualListHandle } from "./virtualList.tsx";

export type { LoadRecords } from "./link/recordPages.ts";
export type { LinkRecord } from "./link/recordRow.tsx";
export { compactCellText, formatLinkRecordLabel } from "./link/recordText.ts";

export interface LinkRecordPickerProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** The dialog's heading; without it the kit's own. */
  title?: string;
  /**
   * Gets the trimmed words. Its signal aborts when a newer load starts or the picker goes away.
   */
  loadRecords: LoadRecords;
  /** The records that are linked now. */
  selected: readonly LinkRecord[];
  /** The words of whoever has begun to type before the list was there: they write on. */
  initialSearch?: string | undefined;
  /** Whether several records can be linked; false for a field that links one at most. */
  multiple?: boolean;
  /** Columns of the list; without them each row shows the record's title. */
  displayColumns?: readonly LinkRecordField[];
  /** Fields of the preview; without them the list's columns. */
  previewFields?: readonly LinkRecordField[];
  /** The dialog closes when this has resolved, and stays open when it fails. */
  onConfirm: (records: LinkRecord[]) => void | Promise<void>;
  /**
   * Without it the preview offers no way to the full record.
   */
  onOpenRecord?: (record: LinkRecord) => void;
  /** Makes a record that isn't there yet; nothing when the person has changed their mind. It is chosen at once. */
  onCreate?: (() => Promise<LinkRecord | undefined>) | undefined;
}

const log = createLogger("LinkRecordPicker");

/** Chooses the records that a link field points at. */
export function LinkRecordPicker({ open, onOpenChange, title, ...rest }: LinkRecordPickerProps) {
  const t = useKitTexts();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        aria-describedby={undefined}
        className="h-[min(600px,80vh)] max-w-[800px] gap-0 p-0"
        onOpenAutoFocus={rest.initialSearch ? writeOn : undefined}
      >
        <DialogTitle className="px-4 pt-4 pr-12 pb-3">{title ?? t("linkRecordPicker.title")}</DialogTitle>
        <PickerBody {...rest} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}

/** Puts the caret behind the text of a field: else the next letter would replace what is there. */
function writeOn(event: Event) {
  const field = event.target instanceof Element && event.target.querySelector("input");
  // With no input inside the target the event goes on unprevented, so the default focusing
  // applies.
  if (!field) return;
  event.preventDefault();
  field.focus();
  field.setSelectionRange(field.value.length, field.value.length);
}

interface PickerBodyProps extends Omit<LinkRecordPickerProps, "open" | "onOpenChange" | "title"> {
  onClose: () => void;
}

function PickerBody({
  loadRecords,
  selected,
  initialSearch = "",
  multiple = true,
  displayColumns = [],
  previewFields = displayColumns,
  onConfirm,
  onOpenRecord,
  onCreate,
  onClose,
}: PickerBodyProps) {
  const t = useKitTexts();
  const listId = useId();
  const list = useRef<VirtualListHandle>(null);
  const [search, setSearch] = useState(initialSearch);
  const [selectedOnly, setSelectedOnly] = useState(false);
  // `selected` is read on the first render alone; later changes to it leave the picks as they are.
  // The map keeps insertion order, which becomes the order that `confirm` hands over.
  const [picked, setPicked] = useState(() => new Map(selected.map((record) => [record.id, record])));
  const [highlight, setHighlight] = useState(0);
  const [expanded, setExpanded] = useState<LinkRecord>();
  const [isSaving, setIsSaving] = useState(false);
  const pages = useRecordPages(loadRecords, search.trim());
  // While typing pauses and the new search loads, the rows still answer the earlier words. With
  // "new" typed over rows for "old" this is false, and Enter must not pick a row the person didn't
  // search for. Picked records shown alone don't depend on the words.
  const answersWords = selectedOnly || pages.search === search.trim();
  const records = selectedOnly ? [...picked.values()] : pages.records;
  // The highlight may point past a list that has shrunk: 5 with three records becomes 2. An empty
  // list gives -1, where there is no record for Enter to take.
  const current = Math.min(highlight, records.length - 1);
  const rowId = (index: number) => `${listId}-${index}`;

  // Working from the state before lets the callback keep its identity while picks change, which
  // matters because the rows are memoised and compare it.
  const toggle = useCallback(
    (record: LinkRecord) => setPicked((before) => toggled(before, record, multiple)),
    [multiple],
  );
  // Expanding the record that is already shown closes the preview. Comparing ids rather than
  // objects keeps this true after a reload has brought new objects.
  const expand = useCallback(
    (_: unknown, record: LinkRecord) =>
      setExpanded((shown) => (shown?.id === record.id ? undefined : record)),
    [],
  );
  const moveTo = (index: number) => {
    // The inner bound comes first, so an empty list, whose last index is -1, still ends at 0.
    const next = Math.max(0, Math.min(index, records.length - 1));
    setHighlight(next);
    list.current?.scrollTo(next);
  };
  const readKey = (event: KeyboardEvent) => {
    const key = typedKey(event);
    const record = records[current];
    if (key === "ArrowDown") moveTo(current + 1);
    else if (key === "ArrowUp") moveTo(current - 1);
    else if (key === "Enter" && record) {
      // Enter over outdated rows picks nothing but is still held back below, like a key that was
      // used. Keys without a meaning here return early and keep their effect in the field.
      if (answersWords) toggle(record);
    } else return;
    event.preventDefault();
  };
  const create = async () => {
    // The button that calls this is drawn only when `onCreate` is there, so the assertion holds.
    const record = await onCreate!();
    if (!record) return;
    setPicked((before) => toggled(before, record, multiple));
    // the list may have it on another page
    setSelectedOnly(true);
  };
  const confirm = async () => {
    setIsSaving(true);
    try {
      // Awaiting works for a plain return as well as a promise, and a throw of either kind lands
      // in the catch. The map's values go over as a new array, so the caller can't change the
      // picks through it.
      await onConfirm([...picked.values()]);
      onClose();
    } catch (error) {
      log.error("saving failed:", error);
      // Saving ends here only after a failure, so that the person can try again with the picks
      // intact. After success the button stays busy while the dialog closes.
      setIsSaving(false);
    }
  };

  return (
    <>
      <div className="flex gap-2 px-4 pb-2">
        <Input
          type="search"
          role="combobox"
          aria-expanded
          aria-haspopup="grid"
          aria-controls={listId}
          aria-activedescendant={records.length > 0 ? rowId(current) : undefined}
          aria-label={t("linkRecordPicker.search")}
          placeholder={t("linkRecordPicker.search")}
          icon={<Search />}
          value={search}
          onChange={(event) => {
            // Typing leaves the view of picked records, because the words search the loaded pages
            // and not the picks. The highlight goes back to the first row, as its old index means
            // nothing in the new results.
            setSearch(event.target.value);
            setSelectedOnly(false);
            setHighlight(0);
          }}
          onKeyDown={readKey}
        />
        {onCreate && (
          <Button icon={<Plus size={14} />} onClick={() => void create()}>
            {t("linkRecordPicker.create")}
          </Button>
        )}
      </div>
      <div className="flex min-h-0 flex-1 border-y border-line">
        <div
          id={listId}
          role="grid"
          aria-label={t("linkRecordPicker.records")}
          aria-multiselectable={multiple}
          aria-busy={pages.status === "loading"}
          aria-rowcount={records.length}
          className="flex min-w-0 flex-1 flex-col"
        >
          <VirtualList
            items={records}
            keyOf={(record) => record.id}
            rowHeight={32}
            role="rowgroup"
            listRef={list}
            className="flex flex-1 flex-col p-2"
            listClassName="shrink-0"
            before={
              displayColumns.length > 0 && records.length > 0 && <ColumnNames columns={displayColumns} />
            }
            after={!selectedOnly && <ListEnd pages={pages} search={search.trim()} />}
          >
            {(record, index) => (
              <LinkRecordRow
                domId={rowId(index)}
                record={record}
                isSelected={picked.has(record.id)}
                isHighlighted={index === current}
                isExpanded={expanded?.id === record.id}
                displayColumns={displayColumns}
                onToggleRecord={toggle}
                onExpandRecord={expand}
                expandLabel={t("linkRecordPicker.expand")}
              />
            )}
          </VirtualList>
        </div>
        {expanded && (
          <LinkRecordPreviewPanel
            record={expanded}
            fields={previewFields}
            onClose={() => setExpanded(undefined)}
            onOpenFull={onOpenRecord && (() => onOpenRecord(expanded))}
          />
        )}
      </div>
      <footer className="flex flex-wrap items-center gap-x-4 gap-y-2 px-4 py-3">
        <div className="mr-auto flex items-center gap-4 text-sm text-muted">
          <span aria-live="polite">{t("linkRecordPicker.selected", { count: picked.size })}</span>
          {(picked.size > 0 || selectedOnly) && (
            <Checkbox checked={selectedOnly} onCheckedChange={setSelectedOnly}>
              {t("linkRecordPicker.selectedOnly")}
            </Checkbox>
          )}
        </div>
        <div className="flex gap-2">
          <Button onClick={onClose}>{t("common.cancel")}</Button>
          <Button variant="primary" loading={isSaving} onClick={() => void confirm()}>
            {t("common.confirm")}
          </Button>
        </div>
      </footer>
    </>
  );
}

/** The picked records keep the order in which they were picked. */
function toggled(picked: Map<string, LinkRecord>, record: LinkRecord, multiple: boolean) {
  // State must not be changed in place, so this is a new map. For a single choice it starts empty,
  // which drops the earlier pick: from "gone", choosing "a" leaves just "a".
  const next = new Map(multiple ? picked : []);
  // The check reads the old map, since the new one may have started empty. Choosing the only pick
  // again therefore clears it. With several, a record taken off and picked again moves to the end.
  if (picked.has(record.id)) next.delete(record.id);
  else next.set(record.id, record);
  return next;
}

/**
 * Widths come from the same `cellWidth` as the cells in the rows, so headings and values line up;
 * change them together.
 */
function ColumnNames({ columns }: { columns: readonly LinkRecordField[] }) {
  return (
    <div role="row" className="flex h-7 items-center gap-2 px-2 text-sm text-muted">
      {/* as wide as the selection box and the expand button below it */}
      <div role="presentation" className="w-11 shrink-0" />
      {columns.map(({ id, name }, index) => (
        <div
          key={id}
          role="columnheader"
          title={name}
          className={cx("min-w-0 truncate", cellWidth(index === 0))}
        >
          {name}
        </div>
      ))}
    </div>
  );
}

interface ListEndProps {
  pages: ReturnType<typeof useRecordPages>;
  search: string;
}

/** What follows the loaded rows: the next page, an empty list's reason, or a failure. */
function ListEnd({ pages, search }: ListEndProps) {
  const t = useKitTexts();
  const { records, total, status, page, hasMore, loadNext } = pages;
  // A failure comes before the other cases, since a failed first page also has no records and
  // would look like an empty result. Retry asks for the page after the last loaded one: a failed
  // first page leaves `page` at 0 and asks for 1, a failed third leaves it at 2 and asks for 3.
  if (status === "failed")
    return (
      <StatusNotice
        tone="danger"
        title={t("linkRecordPicker.loadFailed")}
        className="mt-2"
        actions={
          <Button size="small" onClick={loadNext}>
            {t("common.retry")}
          </Button>
        }
      />
    );
  // Page 0 means that no first page is there yet. A later search keeps the old rows in place while
  // it loads, so it needs no skeleton.
  if (status === "loading" && page === 0) return <ListRowsSkeleton compact showPreview={false} />;
  if (records.length === 0)
    return (
      <EmptyState
        icon={search ? "search" : "inbox"}
        title={search ? t("linkRecordPicker.noResults", { search }) : t("linkRecordPicker.empty")}
        className="m-auto"
      />
    );
  if (!hasMore) return null;
  // Going from page 1 to page 2 changes the key, so the mark mounts anew with a fresh observer.
  // The old one has stopped after its single call, and a short page that leaves the mark in view
  // would otherwise load nothing more.
  return (
    <NearEnd key={page} onReached={loadNext}>
      {t("linkRecordPicker.loaded", { loaded: records.length, total })}
    </NearEnd>
  );
}

/** Asks for the next page as soon as the end of the list comes into view. */
function NearEnd({ onReached, children }: { onReached: () => void; children: ReactNode }) {
  const mark = useRef<HTMLDivElement>(null);
  const reached = useRef(onReached);
  useEffect(() => {
    const observer = new IntersectionObserver(
      (entries) => {
        // An observer also reports once right after it starts, even when the mark is out of view.
        if (!entries.some((entry) => entry.isIntersecting)) return;
        // Stopping before the call keeps it to one request per mounted mark, however often the
        // mark scrolls in and out while the page loads.
        observer.disconnect();
        reached.current();
      },
      { rootMargin: "200px" },
    );
    observer.observe(mark.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={mark} className="py-2 text-center text-sm text-muted">
      {children}
    </div>
  );
}
