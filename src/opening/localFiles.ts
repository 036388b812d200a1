import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf, isAbsolutePath, normalizeSlashPath } from "#src/services/paths.ts";
import { contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { openTab } from "#src/shell/openTab.ts";
import { tabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { isWritingIn } from "#src/ui/lastInput.ts";
import { resolveSpaceTabScopeKey } from "./tabScopes.ts";
import { resolveWorkFolder } from "./workFolder.ts";

/** `meta` of a tab of the type "file" that shows a file of this machine; its id is the path. */
export interface LocalFileMeta {
  artifact_kind: "local_file";
  path: string;
  /** The folder from which the file's links lead on. */
  working_dir?: string;
  line?: number;
  /** The heading of a formatted text to which a link led: "#next-steps" without its sign. */
  part?: string;
  /** When the file was opened; grows with every opening, so that what is shown is read again. */
  opened_at: number;
}

export interface OpenFileOptions {
  /** The folder in which the file lies; by default the one in which the conversation's agent works. */
  rootPath?: string | undefined;
  /** The conversation beside which the file opens; by default beside what the space shows. */
  tabScopeKey?: string | undefined;
  title?: string | undefined;
  line?: number | undefined;
  endLine?: number | undefined;
  part?: string | undefined;
  silent?: boolean | undefined;
  isAskedFor?: boolean | undefined;
  /** Whether the file opens in the program that the person has for such ones. */
  outside?: boolean | undefined;
}

export type OpenFileResult =
  | { ok: true; in: "tab" | "program"; tabKey?: string }
  | { ok: false; message: string };

type FileOpener = (
  path: string,
  at: { tabScopeKey: string; line: number | undefined; endLine: number | undefined },
) => boolean;

const openers: FileOpener[] = [];

/** Registers what stands beside a conversation and may show the files of its folder itself: true says that it does. */
export function registerFileOpener(open: FileOpener): void {
  openers.push(open);
}

type ForeignOpener = (path: string, at: { tabScopeKey: string; title: string | undefined }) => boolean;

const foreignOpeners: ForeignOpener[] = [];

/** What is named in some scopes lies on a colleague's computer: true says that it opens from there. */
export function registerForeignFiles(open: ForeignOpener): void {
  foreignOpeners.push(open);
}

/**
 * Opens a file or folder that a person or an agent named, also by its way from the space's folder. What no tab can show
 * opens in its own program.
 */
export async function openLocalFileInSpace(
  spaceId: string | null,
  path: string,
  {
    rootPath,
    tabScopeKey,
    title,
    line,
    endLine,
    part,
    silent = false,
    isAskedFor = !silent,
    outside = false,
  }: OpenFileOptions = {},
): Promise<OpenFileResult> {
  const scopeKey = tabScopeKey ?? (spaceId && resolveSpaceTabScopeKey(spaceId));
  if (scopeKey && foreignOpeners.some((open) => open(path, { tabScopeKey: scopeKey, title })))
    return { ok: true, in: "tab" };
  const folder = rootPath ?? resolveWorkFolder(spaceId, scopeKey);
  if (!isAbsolutePath(path) && !folder) return refused("missing");
  const target = normalizeSlashPath(isAbsolutePath(path) ? path : `${folder}/${path}`);

  const found = await norvane()?.fileSystem?.pathExists?.(target);
  if (!found?.success) return refused("outside");
  if (!found.exists) return refused("missing");
  const type = found.isDirectory ? "kivfolder" : "file";
  if (outside || !scopeKey || !contextRegistry.getHandler(type)) return openOutside(target);
  if (found.isDirectory) {
    await openFolderInSpace(target, { spaceId, tabScopeKey: scopeKey });
    return { ok: true, in: "tab" };
  }

  if (!silent && openers.some((open) => open(target, { tabScopeKey: scopeKey, line, endLine })))
    return { ok: true, in: "tab" };

  const facts = {
    ...(folder && { working_dir: normalizeSlashPath(folder) }),
    ...(line !== undefined && { line }),
    ...(part && { part }),
  };
  const tab = localFileTab(target, facts);
  const tabKey = contextRegistry.buildTabKey(tab.type, tab.id);
  const leadsOn = line !== undefined || part !== undefined;
  // whoever is in that file stays where they are
  if (!silent || !isOpen(scopeKey, tabKey) || (leadsOn && !isWritingIn("[role=tabpanel]")))
    openTab(scopeKey, { ...tab, title: title || tab.title, silent, isAskedFor });
  return { ok: true, in: "tab", tabKey };
}

const isOpen = (scopeKey: string, tabKey: string) => Object.hasOwn(tabScope(scopeKey).items, tabKey);

/** The tab that shows a file of this computer. */
export function localFileTab(path: string, facts: Pick<LocalFileMeta, "working_dir" | "line" | "part"> = {}) {
  const meta: LocalFileMeta = { artifact_kind: "local_file", path, ...facts, opened_at: Date.now() };
  return { type: "file", id: path, title: fileNameOf(path), meta: { ...meta } };
}

/** Opens a folder in a tab, which also says when it has gone. `revealPath` is what comes into sight there. */
export async function openFolderInSpace(
  path: string,
  context: TabContext,
  revealPath?: string,
): Promise<void> {
  const folder = { tabKey: contextRegistry.buildTabKey("kivfolder", path), type: "kivfolder", id: path };
  const meta = { path, ...(revealPath && { reveal_path: revealPath }) };
  await contextRegistry.dispatchSelect({ ...folder, meta }, context);
}

async function openOutside(path: string): Promise<OpenFileResult> {
  const opened = await norvane()?.openPath?.(path);
  return opened?.success ? { ok: true, in: "program" } : refused("noProgram");
}

function refused(reason: "missing" | "outside" | "noProgram"): OpenFileResult {
  const messages = {
    missing: () => i18n.t("context:openFile.missing", "文件已删除或不可用"),
    outside: () => i18n.t("context:openFile.outside", "Norvane 只能打开工作空间文件夹里的文件"),
    noProgram: () => i18n.t("context:openFile.noProgram", "没有可以打开它的程序"),
  };
  return { ok: false, message: messages[reason]() };
}
