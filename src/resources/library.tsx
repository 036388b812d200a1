/*
 * Shows either the contents of the library's open folder or its trash. Which one is read from a
 * shared store under the library's key, and opening a folder writes there, which renders this
 * component again.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ResourceType } from "#protocol/api/resource.ts";
import { ResourceToolbarRow, ResourceBreadcrumb } from "./library/libraryBar.tsx";
import { LibraryContents } from "./library/libraryContents.tsx";
import { libraryKey, type LibraryPlace, openLibraryFolder, TRASH, useOpenFolderStore } from "./place.ts";
import { TrashList } from "./library/trashList.tsx";

export interface LibraryProps {
  place: LibraryPlace;
  /** The name of the library's top. */
  name: string;
  /** The kind of things that show alone, until the person wants others. */
  type?: ResourceType | undefined;
  isInSight: boolean;
}

/** The one list of everything that people and agents have made: folders, documents, tables, presentations, files. */
export function Library({ place, name, type, isInSight }: LibraryProps) {
  const { t } = useTranslation("context");
  const key = libraryKey(place);
  // A library with no folder recorded stands at its top, written as null.
  const folderId = useOpenFolderStore(({ folderIds }) => folderIds[key] ?? null);
  // Turns true once the person opens a folder from here, so the first contents don't take the
  // focus. It lives above the contents because those are mounted anew for each folder and would
  // lose it.
  const [isWalking, setWalking] = useState(false);
  const openFolder = (id: string | null) => {
    setWalking(true);
    openLibraryFolder(key, id);
  };
  if (folderId === TRASH) {
    // The trash is no real folder, so the breadcrumb gets a made-up one.
    const trash = { id: TRASH, name: t("home.assetBrowser.trash", "回收站"), space_id: null };
    return (
      <>
        <ResourceToolbarRow>
          <ResourceBreadcrumb
            top={{ ...place, collectionId: null }}
            rootLabel={name}
            path={[trash]}
            onOpen={openFolder}
          />
        </ResourceToolbarRow>
        <TrashList place={place} isInSight={isInSight} />
      </>
    );
  }
  return (
    <LibraryContents
      key={`${key}/${folderId}`}
      place={place}
      name={name}
      folderId={folderId}
      firstType={type}
      onOpenFolder={openFolder}
      takesFocus={isWalking}
      isInSight={isInSight}
    />
  );
}
