/*
 * Draws the strip above a document: how loading and saving stand, a button for what can be done
 * about it, and the menu for the document as a whole. What it shows comes from the session's
 * store, and changes of status go back through the session. An export can stop to ask something:
 * useExport hands the exporter a function that returns a promise, shows the question in a dialog,
 * and settles the promise with the answer.
 */
import { Archive, ArchiveRestore, FileDown, History, Printer, Search } from "lucide-react";
import { use, useState } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import type { DocumentStatus } from "#protocol/api/document.ts";
import { failureText } from "#src/services/failureText.ts";
import { AskToEdit } from "#src/sharing/askForAccess.tsx";
import { EditorActions, type EditorActionsProps } from "#src/sharing/editorActions.tsx";
import { restoreFromEditor } from "#src/sharing/trashFromEditor.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import { PaneState } from "../blocks/paneState.ts";
import { openFindBar } from "../editor/documentNavigation.tsx";
import type { DocumentSession } from "../session/session.ts";
import { type ExportFormat, exportDocument } from "./exportDocument.ts";
import { WordCount } from "./wordCount.tsx";

/**
 * How long, in milliseconds, printing waits after its menu entry is chosen. Print too early and
 * the closing menu could still be on the page.
 */
const CLOSING_MS = 300;

export interface DocumentBarProps {
  session: DocumentSession;
  /**
   * Allows renaming, and archiving together with can_manage.
   */
  canEdit: boolean;
  /**
   * The title's own text field. Renaming from the menu selects its text instead of opening a
   * dialog.
   */
  titleRef: React.RefObject<HTMLTextAreaElement | null>;
  comments: EditorActionsProps["comments"];
  onHistory: () => void;
}

/** How the document is doing, and what can be done with it as a whole. */
export function DocumentBar({ session, canEdit, titleRef, comments, onHistory }: DocumentBarProps) {
  const { t } = useTranslation(["kivdoc", "context"]);
  // The document may still be missing here, which is why it is read with "?." further down.
  const { document, people, status, failure, saveState, saveMessage } = useStore(session.store);
  const { documentId } = session;
  const { question, isExporting, startExport } = useExport(session);
  const [isArchiving, setArchiving] = useState(false);
  const find = () => openFindBar(session.editor);
  const { isPaneActive } = use(PaneState);
  // The keys count only while this pane is active, so a document in another pane doesn't open its
  // find bar too. The menu entry calls the same function without that condition.
  useShortcut({ id: "document.find", keys: "Mod+F", run: find, isEnabled: () => isPaneActive });
  // This is the document's own status, not the session's: an archived document still has a session
  // that is "ready", so the header asks for the session's status first.
  const isArchived = document?.status === "archived";
  // A document can be gone for another reason than the trash. Only with trashed_at is there
  // something to restore; otherwise the header shows the failure and a button to try again.
  const isTrashed = status === "gone" && document?.trashed_at != null;

  // Catches its own errors and shows them, so the button may drop the promise, and the confirm
  // dialog doesn't see a rejection.
  const setStatus = async (next: DocumentStatus) => {
    try {
      await session.update({ status: next });
      if (next === "archived") toast.success(t("archiveSuccess", "文档已归档"));
    } catch (error) {
      toast.error(failureText(error, t("archiveFailed", "归档失败")));
    }
  };
  // Made anew at each render, so the labels follow the language. The menu lists them in this
  // order.
  const formats: readonly [ExportFormat, string][] = [
    ["markdown", t("exportMarkdown", "导出 Markdown (.md)")],
    ["html", t("exportHtml", "导出 HTML (.html)")],
    ["txt", t("exportTxt", "导出纯文本 (.txt)")],
    ["docx", t("exportDocx", "导出 Word (.docx)")],
    ["pdf", t("exportPdf", "导出 PDF (.pdf)")],
  ];

  return (
    <header className="@container/bar flex h-10 shrink-0 items-center gap-2 pr-2 pl-5 select-none">
      <span
        role="status"
        // said at every pause, it would talk into what somebody writes
        aria-live={status === "ready" && (saveState === "saving" || saveState === "saved") ? "off" : "polite"}
        className={cx(
          "min-w-0 truncate text-faint",
          !isTrashed && (failure || saveState === "error") && "text-danger",
        )}
      >
        {isTrashed
          ? t("context:home.assetBrowser.editorDocumentTrashed", "文档已在回收站中")
          : status === "ready"
            ? !isArchived && saveMessage
            : failure}
      </span>
      {isTrashed && document.can_manage ? (
        <Button
          size="small"
          icon={<ArchiveRestore size={14} />}
          onClick={() => void restoreFromEditor("kivdoc", documentId)}
        >
          {t("context:library.restore", "恢复")}
        </Button>
      ) : status !== "ready" ? (
        <Button size="small" onClick={() => session.retry()}>
          {t("retry", "重试")}
        </Button>
      ) : isArchived ? (
        <>
          <span className="text-muted">{t("archived", "已归档，只能查看")}</span>
          {document.can_manage && (
            <Button size="small" icon={<ArchiveRestore size={14} />} onClick={() => void setStatus("active")}>
              {t("unarchive", "取消归档")}
            </Button>
          )}
        </>
      ) : (
        document?.role === "viewer" && (
          <>
            <span className="text-muted">{t("viewOnly", "仅可查看")}</span>
            <AskToEdit type="kivdoc" id={documentId} />
          </>
        )
      )}
      <span className="flex-1" />
      <EditorActions
        type="kivdoc"
        id={documentId}
        title={document?.title ?? ""}
        organizationId={document?.organization_id}
        people={people}
        comments={comments}
        onRename={canEdit ? () => titleRef.current?.select() : undefined}
        canManage={document?.can_manage ?? false}
        entries={[
          { label: t("find", "查找"), icon: <Search size={16} />, shortcut: "Mod+F", onSelect: find },
          {
            label: t("collab:version.title", "版本历史"),
            icon: <History size={16} />,
            onSelect: onHistory,
          },
          {
            label: t("export", "导出"),
            icon: <FileDown size={16} />,
            disabled: isExporting,
            entries: formats.map(([format, label]) => ({ label, onSelect: () => startExport(format) })),
          },
          {
            label: t("context:pages.print", "打印"),
            icon: <Printer size={16} />,
            shortcut: "Mod+P",
            // once the menu has gone
            onSelect: () => void setTimeout(() => window.print(), CLOSING_MS),
          },
          canEdit &&
            document?.can_manage && {
              label: t("archive", "归档"),
              icon: <Archive size={16} />,
              // Only opens the question. The dialog stands beside the menu, not inside it, so it
              // doesn't go away with the menu.
              onSelect: () => setArchiving(true),
            },
          "separator",
          { heading: <WordCount editor={session.editor} /> },
        ]}
      />
      <ConfirmDialog
        open={isArchiving}
        onOpenChange={setArchiving}
        title={t("confirmArchiveTitle", "归档文档")}
        description={t("confirmArchiveDesc", '确定要归档"{{title}}"吗？', {
          title: document?.title || t("untitledDocument", "未命名文档"),
        })}
        confirmText={t("archive", "归档")}
        onConfirm={() => setStatus("archived")}
      />
      {question}
    </header>
  );
}

/** Exports a document, once at a time, with the questions that this may have. */
function useExport(session: DocumentSession) {
  const { t } = useTranslation("kivdoc");
  const [isExporting, setExporting] = useState(false);
  // The open question together with the resolver of the promise that the exporter waits for; null
  // when nothing is asked.
  const [asked, setAsked] = useState<{ text: string; answer(goesOn: boolean): void } | null>(null);
  // Settles the promise, then takes the question away. If the dialog confirms and afterwards
  // reports its closing as well, this can run twice for one question. A promise settles only once,
  // so the first answer stands.
  const answer = (goesOn: boolean) => {
    asked?.answer(goesOn);
    setAsked(null);
  };
  // The promise stays open until answer runs. There is room for one question, so the exporter has
  // to await each answer before it asks again.
  const ask = (text: string) => new Promise<boolean>((resolve) => setAsked({ text, answer: resolve }));
  const startExport = (format: ExportFormat) => {
    // The menu entry is disabled during an export as well; this holds for any other caller.
    if (isExporting) return;
    setExporting(true);
    // Runs after a failed export too, otherwise the entry would stay disabled.
    void exportDocument(format, { session, ask }).finally(() => setExporting(false));
  };
  // Closing the dialog without confirming counts as a no, so the exporter isn't left waiting.
  const question = (
    <ConfirmDialog
      open={asked !== null}
      onOpenChange={(open) => !open && answer(false)}
      title={t("export", "导出")}
      description={asked?.text}
      confirmText={t("export", "导出")}
      onConfirm={() => answer(true)}
    />
  );
  // The caller has to render the question. Without it, an export that asks something would never
  // go on.
  return { isExporting, startExport, question };
}
