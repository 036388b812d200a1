import { endingOf } from "#protocol/mediaTypes.ts";
import { messageOf } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf, normalizeSlashPath } from "#src/services/paths.ts";
import { openMade, watchPlace } from "#src/shell/openTab.ts";
import { message, toast } from "#src/ui/toast.tsx";
import { readStoredFile } from "./storedFiles.ts";
import { resolveSpaceTabScopeKey } from "./tabScopes.ts";
import { showTrashedDocumentNotice } from "./trashedDocumentNotice.ts";

/** An editor that makes something of its own from files of other programs. */
export interface FileEditor {
  /** The type of the tab in which the copy opens. */
  type: string;
  /** "Edit in a table" */
  label: () => string;
  /** Endings of other programs' files that nothing else in Norvane edits. */
  endings: readonly string[];
  /** Endings of texts that people also write as they are. */
  texts?: readonly string[];
  /** How large a file may be. */
  maxBytes: number;
  /** Makes a copy. A document remembers `sourceKey`, so that the same file opens it again. */
  importFile(file: File, place: EditorCopyPlace): Promise<EditorCopy>;
  findCopy?(place: EditorCopyPlace): Promise<EditorCopy | null>;
}

export interface EditorCopyPlace {
  organizationId: string;
  spaceId: string | null;
  sourceKey: string;
  /** The path of a file of this computer, beside which others may lie that belong to it. */
  path?: string | undefined;
}

export interface EditorCopy {
  id: string;
  title: string;
  /** When the copy was made, in milliseconds since 1970. */
  madeAt?: number;
  /** How to bring the copy back that lies in the trash; nothing where this person can't. */
  trashed?: { restore?: (() => Promise<unknown>) | undefined };
}

/** A file of this computer by its whole path, or a stored one. */
export type FileToEdit = { path: string } | { fileId: string; name: string };

const log = createLogger("EditorCopies");
const editors: FileEditor[] = [];

export function registerFileEditor(editor: FileEditor): void {
  editors.push(editor);
}

/** The editor that can edit a copy of such a file, by its name. */
export const editorFor = (fileName: string, { withTexts = true } = {}): FileEditor | undefined =>
  editors.find(({ endings, texts = [] }) =>
    [...endings, ...(withTexts ? texts : [])].includes(endingOf(fileName)),
  );

/** What such editors read, without a dot. */
export const editableEndings = (): string[] =>
  editors.flatMap(({ endings, texts = [] }) => [...endings, ...texts]);

const busy = new Set<string>();

/**
 * Opens a copy of the file to write in; the file stays as it is. Answers whether one has opened, and says itself why not.
 */
export async function openEditorCopy(
  file: FileToEdit,
  { spaceId, tabScopeKey }: { spaceId: string | null; tabScopeKey?: string | null | undefined },
  isNew = false,
): Promise<boolean> {
  const name = "path" in file ? fileNameOf(file.path) : file.name;
  const editor = editorFor(name);
  const [accountId, organizationId] = [accounts().userId(), accounts().organizationId()];
  const scopeKey = tabScopeKey ?? (spaceId && resolveSpaceTabScopeKey(spaceId));
  if (!accountId || !organizationId || !scopeKey) {
    toast.error(i18n.t("chat:card.openFile.editorNeedsWorkspace", "编辑需要登录，并选择组织和工作空间"));
    return false;
  }
  const sourceKey = await computeEditorCopyKey({ accountId, organizationId, spaceId, file });
  if (busy.has(sourceKey)) return false;
  busy.add(sourceKey);
  const waiting = message.loading(i18n.t("chat:card.openFile.openingEditor", "正在打开…"));
  const path = "path" in file ? file.path : undefined;
  const place = { organizationId, spaceId, sourceKey, path };
  const isSameAccount = () => accounts().userId() === accountId;
  const isStillHere = watchPlace(scopeKey);
  try {
    if (!editor) throw new Error(i18n.t("chat:card.openFile.editorUnsupported", "此编辑器不支持这种文件"));
    const before = isNew ? null : await editor.findCopy?.(place);
    if (before?.trashed) {
      if (isSameAccount())
        showTrashedDocumentNotice(
          before,
          () => openEditorCopy(file, { spaceId, tabScopeKey }),
          isSameAccount,
        );
      return false;
    }
    const copy = before ?? (await editor.importFile(await readFile(file, name, editor), place));
    if (!isSameAccount()) return false;
    openMade(scopeKey, { type: editor.type, id: copy.id, title: copy.title, meta: { spaceId } }, isStillHere);
    if (before && (await hasChangedSince(file, before)))
      toast.info(i18n.t("chat:card.openFile.editorOlderCopy", "这是文件改动之前的副本"), {
        action: {
          label: i18n.t("chat:card.openFile.editorNewCopy", "新建副本"),
          onClick: () => void openEditorCopy(file, { spaceId, tabScopeKey }, true),
        },
      });
    return true;
  } catch (error) {
    log.warn("no copy to edit:", error);
    if (isSameAccount())
      toast.error(failureText(error, messageOf(error)), {
        title: i18n.t("chat:card.openFile.editorOpenFailed", "无法在编辑器中打开此文件"),
      });
    return false;
  } finally {
    waiting.destroy();
    busy.delete(sourceKey);
  }
}

async function readFile(file: FileToEdit, name: string, { maxBytes }: FileEditor): Promise<File> {
  const content =
    "path" in file
      ? new Blob([(await norvane()!.fileSystem!.readBinaryFile!(file.path)).data as BlobPart])
      : await readStoredFile(file.fileId);
  if (content.size === 0) throw new Error(i18n.t("chat:card.openFile.unavailable", "文件已删除或无法访问"));
  if (content.size > maxBytes)
    throw new Error(
      i18n.t("chat:card.openFile.editorFileTooLarge", "编辑器最大支持 {{maxSizeMb}} MB 的文件", {
        maxSizeMb: Math.round(maxBytes / 1024 / 1024),
      }),
    );
  return new File([content], name);
}

async function hasChangedSince(file: FileToEdit, { madeAt }: EditorCopy): Promise<boolean> {
  if (!("path" in file) || madeAt === undefined) return false;
  const found = await norvane()?.fileSystem?.pathExists?.(file.path);
  return (found?.modifiedAt ?? 0) > madeAt;
}

interface CopyOf {
  accountId: string;
  organizationId: string;
  spaceId: string | null;
  file: { path: string } | { fileId: string };
}

/** The same for one file, whoever names it how: it never leaves this computer as a path. */
async function computeEditorCopyKey({ accountId, organizationId, spaceId, file }: CopyOf): Promise<string> {
  const source =
    "path" in file ? `local:${normalizeSlashPath(file.path).normalize("NFC")}` : `oss:${file.fileId}`;
  const written = JSON.stringify(["file-editor-v1", accountId, organizationId, spaceId, source]);
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(written));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}
