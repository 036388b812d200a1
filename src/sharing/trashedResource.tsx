import { ArchiveRestore } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { RESOURCE_TRASH } from "#protocol/api/resource.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { restoreFromEditor } from "./trashFromEditor.ts";

interface TrashedResourceProps {
  type: keyof typeof RESOURCE_TRASH;
  id: string;
  title: string;
}

/** Shows in place of what lies in the trash, for who may bring it back: a link still led there. */
export function TrashedResource({ type, id, title }: TrashedResourceProps) {
  const { t } = useTranslation("context");
  return (
    <EmptyState
      className="m-auto"
      icon="file"
      title={t("editorActions.inTrash", "「{{title}}」在回收站中", {
        title: title || t("home.untitled", "未命名"),
      })}
      description={t("home.assetBrowser.editorDocumentTrashedDesc")}
      action={
        <Button icon={<ArchiveRestore size={16} />} onClick={() => void restoreFromEditor(type, id)}>
          {t("library.restore")}
        </Button>
      }
    />
  );
}
