/*
 * Offers a menu that makes new things in the open folder or brings files into it. The entries for
 * new things come from useCreateEntries, which turns the registered quick actions into menu
 * entries; creatableApp gives each of them its steps, from making the thing and putting it in its
 * place to opening its tab. The entries for files click hidden file inputs through refs, and what
 * is chosen there goes with the target to uploadFiles, importFolder or importFiles.
 */
import { CloudDownload, FileInput, FolderPlus, FolderUp, Plus, Upload } from "lucide-react";
import { type Ref, useRef } from "react";
import { useTranslation } from "react-i18next";
import { RESOURCE_TYPES, type UpdateItemRequest } from "#protocol/api/resource.ts";
import { editableEndings } from "#src/opening/editorCopies.ts";
import { contextRegistry, type QuickAction } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { type CreatableApp, useCreateHandlers } from "#src/spaces/createActions.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuTrigger } from "#src/ui/menu.tsx";
import { type MenuAction, type MenuEntry, MenuEntries } from "#src/ui/menuEntries.tsx";
import { useIsAppEnabled } from "../appSettings.ts";
import { openFeishuImport } from "../feishuImport.tsx";
import { importFiles } from "../imports/importFiles.ts";
import type { FolderTarget, LibraryPlace } from "../place.ts";
import { tellLists } from "../serverChanges.ts";
import { putMade } from "./entryActions.ts";
import { importFolder } from "./folderUploads.ts";
import { uploadFiles } from "./uploads.ts";

interface NewMenuProps {
  place: LibraryPlace;
  /** The folder that is open. */
  target: FolderTarget;
  onNewFolder: () => void;
}

/** Whatever can be made in the folder that is open, and files of this computer. */
export function NewMenu({ place, target, onNewFolder }: NewMenuProps) {
  const { t } = useTranslation("context");
  const files = useRef<HTMLInputElement>(null);
  const folder = useRef<HTMLInputElement>(null);
  const imported = useRef<HTMLInputElement>(null);
  // A null collectionId is passed on as it stands, for the top of the space or Drive.
  const { entries, isCreating } = useCreateEntries(place, {
    spaceId: target.spaceId,
    put: { collection_id: target.collectionId },
  });
  const label = t("home.assetBrowser.createAction", "新建");
  const all: MenuEntry[] = [
    ...entries,
    "separator",
    { label: t("library.newFolder", "新建文件夹"), icon: <FolderPlus />, onSelect: onNewFolder },
    {
      label: t("library.uploadFiles", "上传文件…"),
      icon: <Upload />,
      onSelect: () => files.current?.click(),
    },
    {
      label: t("library.uploadFolder", "上传文件夹…"),
      icon: <FolderUp />,
      onSelect: () => folder.current?.click(),
    },
    "separator",
    {
      label: t("library.importFiles", "导入并编辑…"),
      icon: <FileInput />,
      onSelect: () => imported.current?.click(),
    },
    {
      label: t("library.importFromFeishu", "从飞书导入…"),
      icon: <CloudDownload />,
      onSelect: () => openFeishuImport(target),
    },
  ];
  // The inputs stand beside the menu and not in its content, so the refs hold whether or not that
  // content is mounted.
  return (
    <>
      <FileChoice inputRef={files} onChoose={(chosen) => uploadFiles(chosen, target)} />
      <FileChoice inputRef={folder} isFolder onChoose={(chosen) => void importFolder(chosen, target)} />
      <FileChoice
        inputRef={imported}
        accept={editableEndings()
          .map((ending) => `.${ending}`)
          .join(",")}
        onChoose={(chosen) => importFiles(chosen, target, place.tabScopeKey)}
      />
      <Menu>
        <MenuTrigger>
          <Button
            variant="primary"
            icon={<Plus size={16} />}
            loading={isCreating}
            title={label}
            // stays in sight where the tools before it have no room
            className="sticky -right-2 shrink-0"
          >
            <span className="@max-2xl/bar:sr-only">{label}</span>
          </Button>
        </MenuTrigger>
        <MenuContent align="end">
          <MenuEntries entries={all} />
        </MenuContent>
      </Menu>
    </>
  );
}

interface FileChoiceProps {
  inputRef: Ref<HTMLInputElement>;
  isFolder?: boolean;
  accept?: string;
  onChoose: (files: File[]) => void;
}

/**
 * An empty string sets the webkitdirectory attribute, which lets the input take a whole folder;
 * undefined leaves the attribute out.
 */
const FileChoice = ({ inputRef, isFolder = false, accept, onChoose }: FileChoiceProps) => (
  <input
    ref={inputRef}
    type="file"
    multiple
    hidden
    accept={accept}
    webkitdirectory={isFolder ? "" : undefined}
    onChange={({ currentTarget }) => {
      // The files are copied into an array first, because clearing the value below empties the
      // input's own list.
      onChoose([...(currentTarget.files ?? [])]);
      // Without this, choosing the same file a second time would fire no change event.
      currentTarget.value = "";
    }}
  />
);

interface CreationPlace {
  spaceId: string | null;
  /** Where the new thing stands once it is made: in a folder, or below a page. */
  put: Pick<UpdateItemRequest, "collection_id" | "parent_id">;
  /**
   * Kinds of things to offer; left out, it means all of RESOURCE_TYPES.
   */
  types?: readonly string[];
}

/** A menu entry for every kind of thing that can be made here. It opens at once. */
export function useCreateEntries({ tabScopeKey }: LibraryPlace, place: CreationPlace) {
  const { t } = useTranslation("context");
  const isAppEnabled = useIsAppEnabled(place.spaceId);
  const { types = RESOURCE_TYPES as readonly string[] } = place;
  // Both lists below are made from these actions, and the appId ties an entry to its handler.
  const actions = contextRegistry.getQuickActions().filter(({ type }) => types.includes(type));
  const apps = actions.map((action) => creatableApp(action, t(action.shortLabelKey), place, tabScopeKey));
  const { createHandlers, isCreating } = useCreateHandlers(apps, isAppEnabled);
  // While one thing is being made, all entries are disabled, so a second click can't start
  // another.
  const entries = actions.map(({ appId, icon, shortLabelKey }): MenuAction => ({
    label: t(shortLabelKey),
    icon,
    disabled: isCreating || !isAppEnabled(appId),
    onSelect: () => void createHandlers[appId]?.(),
  }));
  return { entries, isCreating };
}

function creatableApp(
  { type, appId, create }: QuickAction,
  appLabel: string,
  { spaceId, put }: CreationPlace,
  tabScopeKey: string,
): CreatableApp {
  return {
    appId,
    appLabel,
    // Makes the thing, then puts it in its place, and resolves only when both are done. If create
    // gives nothing back, there is nothing to put anywhere, and that empty result is handed on.
    async create() {
      const made = await create({ spaceId, tabScopeKey });
      if (made) await putMade(made.id, put);
      return made;
    },
    onSuccess(made) {
      // The cast relies on every quick action's create giving back an id and a title.
      const { id, title } = made as { id: string; title: string };
      // The tab's type is that of the quick action, not one read from the made thing.
      openTab(tabScopeKey, { type, id, title, meta: { focusTitle: true } });
      tellLists();
    },
  };
}
