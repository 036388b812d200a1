/*
 * Shows one folder of a library as rows or tiles and carries out what people do there. Entries are
 * addressed by their place, a number under which folders come first and items after them;
 * `entryAt` gives the entry, or nothing while it isn't loaded. Listing, choice and name editing
 * live in hooks, and the component joins them, so that mouse, keys, menus and drags end in the
 * same few functions. Menus and dialogs keep the entries they were opened for in states of their
 * own, so ending the choice doesn't take these away.
 */
import { Cloud, SearchX } from "lucide-react";
import {
  type KeyboardEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { useTranslation } from "react-i18next";
import type { ResourceType } from "#protocol/api/resource.ts";
import { inSentences } from "#src/services/phrases.ts";
import { stemLength } from "#src/services/paths.ts";
import { localItems } from "#src/shell/localItems.ts";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { isFocusInUse, isFocusLost } from "#src/ui/focus.ts";
import { typedKey } from "#src/ui/ime.ts";
import { useInlineEdit } from "#src/ui/inlineEdit.tsx";
import { matchesKeys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import { usePaused } from "#src/ui/usePaused.ts";
import { VirtualList, type VirtualListHandle } from "#src/ui/virtualList.tsx";
import { CapabilityBanner } from "./capabilityBanner.tsx";
import { useCurrent } from "./current.ts";
import { resolveResourceLocationLabel } from "./details.ts";
import { startEntryDrag, useCollectionDropTargets } from "./dragEntries.ts";
import {
  canBeMoved,
  canBeRenamed,
  canBeTrashed,
  type Entry,
  folderEntry,
  isOfOthers,
  isSharedEntry,
  isWorkspace,
  titleOf,
} from "./entries.ts";
import { createFolder, movedOf, moveItems, openItem, batchDeleteResources } from "./entryActions.ts";
import { useResourceContextMenu } from "./entryMenu.tsx";
import type { EntryHandlers } from "./entryParts.tsx";
import {
  ResourceBreadcrumb,
  HomeBatchActionBar,
  KindFilter,
  ResourceToolbarRow,
  LibraryTools,
} from "./libraryBar.tsx";
import { LibraryRow, ROW_HEIGHT, WaitingRow } from "./libraryRow.tsx";
import { FOLDER_TILE_HEIGHT, LibraryTile, TILE_HEIGHT, WaitingTile } from "./libraryTile.tsx";
import { type Line, lineOf, linesOf, stepByKey } from "./lines.ts";
import { ResourceListLoadError } from "./loadError.tsx";
import type { Listing } from "./loadItems.ts";
import { MoveToCollectionMenu } from "./moveMenu.tsx";
import { NewMenu } from "./newMenu.tsx";
import { isWorkspaceFolder, type LibraryPlace, targetOf, TRASH, useMayFill } from "../place.ts";
import { HEAD_HEIGHT, SortHead } from "./sortHead.tsx";
import { useChoice } from "./useChoice.ts";
import { useListing } from "./useListing.ts";
import { useTileColumns } from "./useTileColumns.ts";
import { useViewModeStore } from "./viewMode.ts";

/**
 * What the surrounding view decides: which library and folder are shown, and whether they can be
 * seen.
 */
interface LibraryContentsProps {
  place: LibraryPlace;
  name: string;
  folderId: string | null;
  /**
   * Only sets the filter at the start. As the initial value of a state, a later change of it has
   * no effect while the component stays mounted.
   */
  firstType: ResourceType | undefined;
  /**
   * Called with a folder's id, with null for the top of the library, or with `TRASH` for its
   * trash.
   */
  onOpenFolder: (folderId: string | null) => void;
  /** Whether the list takes the keyboard, as that of the folder from which the person has come had it. */
  takesFocus: boolean;
  /**
   * While false, the shortcut for choosing all is off and a folder that has gone is left without a
   * message.
   */
  isInSight: boolean;
}

/** A folder of a library, and what people do there by mouse and by keyboard. */
export function LibraryContents(props: LibraryContentsProps) {
  const { place, name, folderId, firstType = null, onOpenFolder, takesFocus, isInSight } = props;
  const { t } = useTranslation("context");
  const { organizationId, spaceId, tabScopeKey } = place;
  const [type, setType] = useState<ResourceType | null>(firstType);
  const [typed, setTyped] = useState("");
  // The field shows `typed`, while the listing and all that depends on a search read `words`.
  // Trimming means that blanks alone are no search.
  const words = usePaused(typed.trim());
  const [order, setOrder] = useState<Pick<Listing, "sort" | "direction">>({ sort: null, direction: null });
  const isTiles = useViewModeStore(({ mode }) => mode === "grid");

  const edit = useInlineEdit<Entry>();
  const [isDragging, setDragging] = useState(false);
  const choice = useChoice();
  const { chosen, isChoosing } = choice;
  // The second argument is true while the list is out of sight or while something refers to the
  // entries as they stand: a drag, a choice or a name being written.
  const listing = useListing(
    { place: { organizationId, spaceId }, view: "own", folderId, type, words, ...order },
    !isInSight || isDragging || chosen.size > 0 || edit.isActive,
  );
  // `count` covers folders and items together. With 3 folders and a count of 10, places 0 to 2 are
  // folders and 3 to 9 are items. `total` stays undefined until there is something to show, which
  // is when the spinner or the error is drawn.
  const { path, folders, count, total, error, entryAt } = listing;
  // The entries between two places may not be loaded yet, so they are read first and chosen
  // afterwards. Both ends belong to the range.
  const chooseBetween = async (first: number, last: number) => choice.choose(await listing.read(first, last));

  const [listBox, columns] = useTileColumns(isTiles);
  // Folders and items are laid out as separate groups, because their tiles differ in height. The
  // lines are worked out again only when one of the numbers changes.
  const lines = useMemo(
    () => linesOf(folders.length, count - folders.length, columns),
    [folders.length, count, columns],
  );
  // The place that has the keyboard. It can be below zero or point to an entry that isn't loaded,
  // so users of it check what `entryAt` gives.
  const [at, setAt] = useCurrent(entryAt);
  // The entries are fixed when the menu opens, together with the point where it appears. Moving
  // from the menu passes this point on, so the choice of folders opens at the same spot.
  const [menu, setMenu] = useState<{ entries: readonly Entry[]; x: number; y: number } | null>(null);
  const [moving, setMoving] = useState<{ entries: readonly Entry[]; x: number; y: number } | null>(null);
  // Entries that wait for a yes in the dialog; null while no dialog is open.
  const [trashing, setTrashing] = useState<readonly Entry[] | null>(null);
  const list = useRef<VirtualListHandle>(null);
  const id = useId();

  const top = { organizationId, spaceId, collectionId: null };
  // The open folder as a target for drops, new folders and new files. Without a last folder in the
  // path it is the top of the library.
  const target = targetOf(place, path?.at(-1));
  // Rows from this computer are shown only here, and the `!` on the space's id where they are
  // drawn rests on this check.
  const isWorkspaceTop = target.spaceId !== null && target.collectionId === null;
  const drop = useCollectionDropTargets(target);
  const mayAdd = useMayFill(target);
  const folderName = path?.at(-1)?.name;
  // Once a folder has gone, the path can no longer tell its name. This keeps the last one known,
  // along with the id it belonged to.
  const last = useRef({ folderId, folderName });
  // Notes the name as long as there is one, and leaves for the top once an open folder has no
  // path. Only `undefined` counts as gone. The message needs a name noted for this very id, so a
  // folder that was never seen here is left silently.
  useEffect(() => {
    if (folderName !== undefined) last.current = { folderId, folderName };
    if (folderId === null || path !== undefined) return;
    // somebody has deleted it meanwhile
    const name = last.current.folderId === folderId && last.current.folderName;
    if (name && isInSight) toast.info(t("library.folderGone", "文件夹「{{name}}」已不在这里", { name }));
    onOpenFolder(null);
  }, [folderId, folderName, path, isInSight, t, onOpenFolder]);

  const focusList = () =>
    listBox.current?.querySelector<HTMLElement>("[role=grid]")?.focus({ preventScroll: true });
  const hasRows = count > 0;
  // An effect event reads the newest `takesFocus` without making the effect run again for it.
  // Focus is taken only when nothing else has it.
  const goOn = useEffectEvent(() => takesFocus && isFocusLost() && focusList());
  // The grid is drawn only when there are rows, so the focus has to wait for the first of them.
  useEffect(() => {
    if (hasRows) goOn();
  }, [hasRows]);
  // beside the list, the browser would select the page's headings
  useShortcut({
    id: "library.chooseAll",
    keys: "Mod+A",
    // Outside a workspace it is enough that the focus isn't in use. In a workspace the focus must
    // be lost altogether before the library takes the key.
    isEnabled: () => isInSight && !isFocusInUse() && (spaceId === null || isFocusLost()),
    run() {
      focusList();
      if (hasRows) void chooseBetween(0, count - 1);
    },
  });
  // Moves the keyboard's place and brings it into view. The list scrolls by lines, of which one
  // can hold several places when tiles are shown.
  const moveTo = (next: number) => {
    setAt(next);
    list.current?.scrollTo(lineOf(lines, next));
  };
  // A folder replaces what this view shows, an item opens on its own under the tab scope.
  const open = (entry: Entry) =>
    entry.kind === "folder" ? onOpenFolder(entry.id) : openItem(entry.item, tabScopeKey);
  const canMove = (entry: Entry) => canBeMoved(entry, place);
  // F2 calls this for whichever entry is current, so the check whether it can be renamed belongs
  // here.
  const rename = (entry: Entry) => {
    const title = titleOf(entry);
    const isFile = entry.kind === "item" && entry.item.item_type === "file";
    if (canBeRenamed(entry)) edit.start(title, entry.id, entry, stemLength(title, !isFile));
  };
  // A single entry goes at once, several go through the dialog first. One that can't be trashed
  // stops the whole set. The test for an empty list is needed because `every` is true for it, and
  // the Delete key passes one when there is no entry.
  const trash = (entries: readonly Entry[]) => {
    if (entries.length === 0 || !entries.every(canBeTrashed)) return;
    if (entries.length > 1) return setTrashing(entries);
    choice.end();
    void batchDeleteResources(entries);
  };
  /** The entries that are meant when somebody acts on one of several that are chosen. */
  const meant = (entry: Entry) => (chosen.has(entry.id) ? [...chosen.values()] : [entry]);
  const moveFrom = (entries: readonly Entry[], { x, y }: { x: number; y: number }) =>
    setMoving({ entries, x, y });
  // Moving is offered only if every entry of the open menu can be moved. Without an open menu the
  // condition is undefined and the action is left out.
  const entriesOf = useResourceContextMenu({
    tabScopeKey,
    onOpen: open,
    onRename: rename,
    onMove: menu?.entries.every(canMove) ? (entries) => moveFrom(entries, menu) : undefined,
    onTrash: trash,
  });

  const handlers: EntryHandlers = {
    // `place` is a number in these handlers and hides the library's `place`. The order matters:
    // Shift comes first, so with Ctrl held as well it still chooses a range. Then come single
    // toggles, and only a plain press outside of choosing notes the anchor for a later range and
    // opens the entry.
    press(event, entry, place) {
      setAt(place);
      if (event.shiftKey) return void chooseBetween(...choice.rangeTo(place));
      if (isChoosing || event.ctrlKey || event.metaKey) return choice.toggle(entry, place);
      choice.noteAnchor(place);
      open(entry);
    },
    open,
    toggle: choice.toggle,
    rename,
    // Serves the entry's menu button as well as the mouse. The browser's own menu is held back,
    // and the event goes no further than the entry.
    openMenu(event: MouseEvent, entry, place) {
      event.preventDefault();
      event.stopPropagation();
      setAt(place);
      setMenu({ entries: meant(entry), x: event.clientX, y: event.clientY });
    },
    startDrag(transfer, entry) {
      // Workspaces stay where they are, even if they are among the chosen. Of three entries with
      // one workspace among them two are dragged, and the label counts two.
      const entries = meant(entry).filter((one) => !isWorkspace(one));
      const label = t("library.things", "{{count}} 项", { count: entries.length });
      // Hits of a search or a filter can come from different folders, so `from` names a folder
      // only when neither is on.
      startEntryDrag(transfer, { entries, from: words || type ? null : target, label });
      setDragging(true);
    },
  };

  // Finds the current entry by the id that `draw` gives it and opens the menu just below, a little
  // in from its left edge. If the entry isn't loaded or isn't drawn at the moment, nothing opens.
  const openMenuByKey = () => {
    const current = entryAt(at);
    const box = document.getElementById(`${id}-${at}`)?.getBoundingClientRect();
    if (current && box) setMenu({ entries: meant(current), x: box.left + 32, y: box.bottom });
  };
  // Gives back what a key would do instead of doing it, so that `handleKey` can leave unused keys
  // to the browser. Mod+A has to be tested before the line that turns away all other keys with a
  // modifier.
  const keyAction = (event: KeyboardEvent): (() => unknown) | undefined => {
    const { nativeEvent, shiftKey } = event;
    const current = entryAt(at);
    if (matchesKeys(nativeEvent, "Mod+A")) return () => chooseBetween(0, count - 1);
    if (event.ctrlKey || event.metaKey || event.altKey) return undefined;
    const key = typedKey(event) ?? "";
    const next = stepByKey(lines, at, key, PAGE_LINES);
    if (next !== undefined)
      return () => {
        // With Shift the anchor stays put and the range grows or shrinks from there. Without it
        // the anchor moves along.
        moveTo(next);
        if (shiftKey) void chooseBetween(...choice.rangeTo(next));
        else choice.noteAnchor(next);
      };
    // Entries that don't apply are false or undefined and count as no action. Backspace goes one
    // folder up: with a path of A and B the last but one is A, with A alone there is none and null
    // leads to the top.
    const actions: Record<string, (() => unknown) | false | undefined> = {
      Enter: current && (() => open(current)),
      " ": current && (() => choice.toggle(current, at)),
      F2: current && (() => rename(current)),
      // The choice goes before the current entry, which is only meant when nothing is chosen.
      Delete: () => trash(chosen.size > 0 ? [...chosen.values()] : current ? [current] : []),
      Backspace: folderId !== null && (() => onOpenFolder(path?.at(-2)?.id ?? null)),
      Escape: isChoosing && choice.end,
    };
    return actions[key] || undefined;
  };
  const handleKey = (event: KeyboardEvent) => {
    // The grid itself holds the focus and names its current entry by `aria-activedescendant`. A
    // key from anything inside it, such as a button, isn't meant for the list.
    if (event.target !== event.currentTarget) return;
    const act = keyAction(event);
    if (!act) return;
    // Reached only when there is an action, so other keys keep what the browser does with them.
    event.preventDefault();
    event.stopPropagation();
    act();
  };

  // Creates the folder under a default name and lets the person write a better one at once. The
  // reading of the folders isn't waited for: the edit is tied to the folder's id, and `draw` shows
  // the field as soon as an entry with that id is there.
  const makeFolder = async () => {
    const folder = await createFolder(target, t("library.folderName", "新文件夹"));
    if (!folder) return;
    listing.readFolders();
    const entry = folderEntry(folder);
    edit.start(folder.name, folder.id, entry);
  };

  // Asked three times for each entry drawn, for itself and both neighbours, so the check of the
  // size saves looking up entries while nothing is chosen. A place without an entry is never
  // chosen.
  const isChosen = (place: number) => chosen.size > 0 && chosen.has(entryAt(place)?.id ?? "");
  // Draws one place as a row or tile. Before its entry is loaded the place serves as the key;
  // afterwards it is the entry's id, so that state such as an open name field follows the entry
  // when places shift.
  const draw = (place: number) => {
    const entry = entryAt(place);
    if (!entry) return isTiles ? <WaitingTile key={place} /> : <WaitingRow key={place} />;
    const Drawn = isTiles ? LibraryTile : LibraryRow;
    return (
      <Drawn
        key={entry.id}
        elementId={`${id}-${place}`}
        at={place}
        entry={entry}
        isCurrent={place === at}
        isChosen={isChosen(place)}
        isChosenAbove={isChosen(place - 1)}
        isChosenBelow={isChosen(place + 1)}
        isChoosing={isChoosing}
        edit={edit.state?.id === entry.id ? edit : undefined}
        handlers={handlers}
        top={top}
        placeLabel={entry.kind === "item" ? resolveResourceLocationLabel(entry.item, placesShown) : ""}
      />
    );
  };
  // within a folder all lies in the same place
  const placesShown = words || type ? listing.names : NO_NAMES;
  // A line with `first` 3 and `count` 4 draws places 3 to 6. Tiles get a box that lays them out in
  // columns, while a row stands in the list as it is.
  const drawLine = ({ first, count: length }: Line) => {
    const entries = Array.from({ length }, (_, index) => draw(first + index));
    if (!isTiles) return entries;
    return (
      <div
        role="row"
        style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
        className="grid gap-x-4 px-2 pt-1 pb-3"
      >
        {entries}
      </div>
    );
  };
  // The list works out positions from these heights before the lines are drawn, so they have to
  // agree with what rows and tiles really take up.
  const heightOf = ({ isFolders }: Line) =>
    !isTiles ? ROW_HEIGHT : isFolders ? FOLDER_TILE_HEIGHT : TILE_HEIGHT;

  const all = [...chosen.values()];
  // How many of the entries to be trashed were made by others. At 0 the dialog leaves out the
  // sentence about them.
  const ofOthers = trashing?.filter(isOfOthers).length ?? 0;
  // hits stand in the order in which they fit
  const hasHead = !isTiles && !words;
  return (
    <div
      ref={listBox}
      {...drop.dropProps}
      onDragEndCapture={({ dataTransfer }) => {
        // Listens on the box around the list while the event is on its way down, so the drag ends
        // here even if something inside stops the event. Until then the listing is held.
        setDragging(false);
        // in their new folder they aren't chosen any more
        if (dataTransfer.dropEffect === "move") choice.end();
      }}
      className={cx(
        "@container/library flex min-h-0 flex-1 flex-col",
        drop.isOver &&
          "not-has-data-drop-over:outline-2 not-has-data-drop-over:-outline-offset-2 not-has-data-drop-over:outline-line-strong",
      )}
    >
      <ResourceToolbarRow>
        <ResourceBreadcrumb top={top} rootLabel={name} path={path ?? []} onOpen={onOpenFolder} />
        <KindFilter
          value={type}
          onChange={(next) => {
            // nobody deletes or moves what they don't see
            choice.end();
            // Comes after the end of the choice, which would otherwise keep entries that the new
            // filter hides.
            setType(next);
          }}
        />
        <span className="flex-1" />
        {isChoosing ? (
          <HomeBatchActionBar
            count={chosen.size}
            canMove={all.length > 0 && all.every(canMove)}
            canTrash={all.length > 0 && all.every(canBeTrashed)}
            onMove={({ currentTarget }) => {
              const { left, bottom } = currentTarget.getBoundingClientRect();
              // Lets the menu of folders open at the lower left corner of the button.
              moveFrom(all, { x: left, y: bottom });
            }}
            onTrash={() => trash(all)}
            onCancel={() => {
              // The cancel button vanishes together with the choice and would take the focus with
              // it, so the list gets it back.
              choice.end();
              focusList();
            }}
          />
        ) : (
          <LibraryTools
            words={typed}
            onWordsChange={setTyped}
            canChoose={count > 0}
            onChoose={choice.begin}
            // whoever only reads has deleted nothing there
            onOpenTrash={mayAdd ? () => onOpenFolder(TRASH) : undefined}
          >
            {mayAdd && <NewMenu place={place} target={target} onNewFolder={() => void makeFolder()} />}
          </LibraryTools>
        )}
      </ResourceToolbarRow>
      {(type === "kivdoc" || type === "kivdata") && !words && !isChoosing && <CapabilityBanner type={type} />}
      {isWorkspaceTop && !words && !type && !isChoosing && (
        <LocalItemRows spaceId={target.spaceId!} tabScopeKey={tabScopeKey} />
      )}
      {total === undefined ? (
        <div className="flex flex-1">
          {error ? (
            <ResourceListLoadError error={error} onRetry={listing.pages.readAgain} />
          ) : (
            <Spinner size={20} late className="m-auto text-muted" />
          )}
        </div>
      ) : count === 0 ? (
        <NothingHere isSearch={Boolean(words || type)} isTop={folderId === null} mayAdd={mayAdd} />
      ) : (
        <>
          <VirtualList
            role="grid"
            tabIndex={0}
            aria-label={path?.at(-1)?.name ?? name}
            aria-multiselectable
            aria-rowcount={lines.length}
            aria-activedescendant={at >= 0 && entryAt(at) ? `${id}-${at}` : undefined}
            onKeyDown={handleKey}
            onContextMenu={(event) => {
              // Entries open their menu themselves. What comes from the grid itself is the menu
              // key or a press beside the entries, and both mean the current entry.
              if (event.target !== event.currentTarget) return;
              event.preventDefault();
              openMenuByKey();
            }}
            items={lines}
            rowHeight={heightOf}
            listRef={list}
            onSight={(first, last) => {
              // Turns the lines in sight into places among the items alone, since folders aren't
              // part of the pages. With 3 folders, a line of 4 that starts at place 3 becomes
              // items 0 to 3. While folders are in sight the first number is below zero. A last
              // line that no longer exists is passed over.
              const end = lines[last];
              if (end)
                listing.pages.see(
                  lines[first]!.first - folders.length,
                  end.first + end.count - 1 - folders.length,
                );
            }}
            before={hasHead && <SortHead order={order} onChange={setOrder} />}
            coveredAbove={hasHead ? HEAD_HEIGHT : 0}
            className="flex-1 px-3 pb-6"
            listClassName="group/list scroll-mt-7 outline-none"
          >
            {drawLine}
          </VirtualList>
        </>
      )}
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={entriesOf(menu.entries)} />}
      </ContextMenu>
      {moving && (
        <MoveToCollectionMenu
          anchorPosition={moving}
          folders={listing.all}
          rootLabel={name}
          currentId={words || type ? "" : folderId}
          canSelect={(folder) =>
            !moving.entries.some(
              (entry) => entry.id === folder.id || (isWorkspaceFolder(folder) && isSharedEntry(entry)),
            )
          }
          onSelect={(folder) => {
            // The move takes its entries from `moving`, so ending the choice first loses nothing.
            choice.end();
            void moveItems(movedOf(moving.entries), targetOf(place, folder ?? undefined));
          }}
          onClose={() => setMoving(null)}
        />
      )}
      {trashing && (
        <ConfirmDialog
          open
          onOpenChange={(isOpen) => isOpen || setTrashing(null)}
          variant="destructive"
          title={t("home.assetBrowser.batchDeleteConfirmTitle", "删除选中的资源")}
          description={inSentences(
            t(
              "home.assetBrowser.batchDeleteConfirmDescription",
              "这会将选中的 {{count}} 个资源移入回收站。",
              { count: trashing.length },
            ),
            ofOthers > 0 && t("library.ofOthers", "由同事创建：{{count}} 个", { count: ofOthers }),
          )}
          confirmText={t("home.assetBrowser.batchDeleteConfirm", "删除")}
          onConfirm={async () => {
            // The choice stays until the server has been asked, and ends afterwards because its
            // entries have left the list.
            await batchDeleteResources(trashing);
            choice.end();
          }}
          onRestoreFocus={focusList}
        />
      )}
    </div>
  );
}

/** The rows of what lies on this computer for a workspace, before what the server lists. */
function LocalItemRows({ spaceId, tabScopeKey }: { spaceId: string; tabScopeKey: string }) {
  // Keeps the same object for as long as both values stay the same, so the rows don't get a new
  // `place` at every drawing.
  const place = useMemo(() => ({ spaceId, tabScopeKey }), [spaceId, tabScopeKey]);
  // Has to stand before `NothingHere` under the same parent: its `peer` class is what lets the
  // empty state hide itself as soon as this box has something in it.
  return (
    <div className="peer max-h-2/5 shrink-0 overflow-y-auto px-3 pb-2 empty:hidden">
      {localItems().map(({ id, Rows }) => (
        <LateParts key={id}>
          <Rows place={place} />
        </LateParts>
      ))}
    </div>
  );
}

/** How many lines Page Up and Page Down go. */
const PAGE_LINES = 12;
/**
 * One map for every drawing without a search or filter, in place of the names that the listing
 * provides.
 */
const NO_NAMES: ReadonlyMap<string, string> = new Map();

interface NothingHereProps {
  /**
   * Also true when only a kind is chosen and no words are typed.
   */
  isSearch: boolean;
  isTop: boolean;
  mayAdd: boolean;
}

/**
 * Tells why the list has no rows. The hint about adding something appears only for those who may
 * add.
 */
function NothingHere({ isSearch, isTop, mayAdd }: NothingHereProps) {
  const { t } = useTranslation("context");
  // Comes first, because a search without hits doesn't mean that the folder is empty.
  if (isSearch)
    return (
      <EmptyState
        className="m-auto"
        icon={<SearchX size={28} strokeWidth={1.5} aria-hidden />}
        title={t("sidebar.noResourceResults", "没有匹配的资源")}
      />
    );
  return (
    <EmptyState
      // beside what lies on this computer the list isn't empty
      className="m-auto peer-not-empty:hidden"
      icon={<Cloud size={28} strokeWidth={1.5} aria-hidden />}
      title={isTop ? t("library.empty", "这里还没有内容") : t("library.folderEmpty", "这个文件夹是空的")}
      description={
        mayAdd &&
        t("library.emptyHint", "把文件或文件夹拖到这里，或用「新建」创建。Agent 创建的内容也会出现在这里。")
      }
    />
  );
}
