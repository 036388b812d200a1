/*
 * Shows one open text file with its header controls, its troubles and a remark on how it can be
 * written. `FileEditor` holds the document in the shared store, fetches the text at the last
 * commit and picks between the fallback, a spinner and `OpenText`. `OpenText` then chooses between
 * a rendered reading and the editable view, which may compare with another text. The components
 * subscribe to narrow parts of the store, so that typing redraws little.
 */
import { Save } from "lucide-react";
import type { Text } from "@codemirror/state";
import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { useShallow } from "zustand/react/shallow";
import { resolveCodeLanguage } from "#src/files/codeLanguage.ts";
import { SilentDrive } from "#src/files/silentDrive.tsx";
import type { TextEditorProps } from "#src/files/textEditor.ts";
import { injectContextIntoChat } from "#src/opening/injectContext.ts";
import { localFileTab } from "#src/opening/localFiles.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { holdDocument, saveDocument, settleChanged } from "../documents/documents.ts";
import { useOpenFiles } from "../documents/openFiles.ts";
import { useBaseline } from "./baseline.ts";
import { ChangesSwitch } from "./changesSwitch.tsx";
import { PreviewSaveStatus } from "./saveState.tsx";
import type { SelectionSnapshot } from "./selection.tsx";
import { TextView } from "./textView.tsx";
import { TroubleRow } from "./troubleRow.tsx";

/** A text file of this computer, to read and to write in. */
export default function FileEditor(props: TextEditorProps) {
  const { path, spaceId, isActive, request, renderHeader, children } = props;
  const { t } = useTranslation("kivcode");
  // What `holdDocument` returns becomes the effect's cleanup, so it runs when the path or space
  // changes and when the editor goes away.
  useEffect(() => holdDocument(path, spaceId), [path, spaceId]);
  // A link gives null and a file that isn't open yet undefined; `useBaseline` asks git for
  // neither. For a link git would answer with the place it leads to, and each line would seem
  // changed.
  const versionInGit = useOpenFiles(({ byPath }) => {
    const file = byPath[path]?.document?.file;
    return file?.isLink ? null : file?.version;
  });
  const baseline = useBaseline(path, versionInGit);
  const [showsChanges, setShowsChanges] = useState(request?.withChanges === true);
  const [followed, setFollowed] = useState(request?.key);
  // State is set while rendering, so the new request never appears with the old switch. Comparing
  // keys lets the person's own toggling stand until another request comes, even one for the same
  // file.
  if (request && request.key !== followed) {
    setFollowed(request.key);
    setShowsChanges(request.withChanges === true);
  }
  // no letter that is typed draws all this anew
  const { isOpen, hasFailed, isSilent } = useOpenFiles(
    useShallow(({ byPath: { [path]: file } }) => ({
      isOpen: file?.document !== undefined,
      hasFailed: file?.failure !== undefined,
      isSilent: file?.isSilent,
    })),
  );
  useShortcut({
    id: "file.save",
    keys: "Mod+S",
    label: () => t("preview.save", "保存"),
    icon: <Save />,
    // what went wrong stands above the text
    run: () => void saveDocument(path).catch(() => undefined),
    // Several editors may be mounted at once; the shortcut belongs to the active one, and there
    // must be a document to save.
    isEnabled: () => isActive && isOpen,
  });
  // A failure replaces the editor only while there is no document. Once a text is open it stays,
  // with whatever was typed into it.
  if (hasFailed && !isOpen) return children;
  return (
    <>
      {renderHeader(
        <>
          {baseline && (
            <ChangesSwitch path={path} baseline={baseline} isOn={showsChanges} onChange={setShowsChanges} />
          )}
          <PreviewSaveStatus path={path} />
        </>,
      )}
      {isSilent && <SilentDrive />}
      {isOpen ? (
        <OpenText {...props} baseline={baseline} showsChanges={showsChanges} />
      ) : (
        !isSilent && <Spinner late size={20} className="m-auto text-muted" />
      )}
    </>
  );
}

interface OpenTextProps extends TextEditorProps {
  /**
   * Undefined while the text at the last commit is being read, and where there is none.
   * `showsChanges` then has no effect.
   */
  baseline: Text | undefined;
  showsChanges: boolean;
}

function OpenText(props: OpenTextProps) {
  const { path, name, line, request, place, tabScopeKey, renderReading, baseline, showsChanges } = props;
  const { trouble, file } = useOpenFiles(
    useShallow(({ byPath }) => {
      // `FileEditor` renders this component only while the document exists, and both `!` rely on
      // that. Typing replaces the document but neither of these two values, so the shallow
      // comparison spares a redraw for each letter.
      const { trouble, file } = byPath[path]!.document!;
      return { trouble, file };
    }),
  );
  const [isComparing, setComparing] = useState(false);
  // `isComparing` can outlast the trouble it was switched on for, so the kind is checked as well;
  // only a "changed" trouble carries a text.
  const theirs = isComparing && trouble?.kind === "changed" ? trouble.text : undefined;
  // The other version of the file goes before the baseline: with both switched on, the conflict is
  // what shows. Any comparison also puts the editable view in place of the reading.
  const compared = theirs ?? (showsChanges ? baseline : undefined);
  return (
    <>
      {trouble && (
        <TroubleRow
          path={path}
          trouble={trouble}
          encoding={file.encoding}
          isComparing={theirs !== undefined}
          onCompare={setComparing}
        />
      )}
      {renderReading && !compared ? (
        <Reading path={path} render={renderReading} />
      ) : (
        <TextView
          path={path}
          name={name}
          place={place}
          line={line}
          request={request}
          baseline={baseline}
          compared={compared}
          // what is left of both stands in the text now
          onChosen={theirs && (() => void settleChanged(path, "mine").catch(() => undefined))}
          isReadOnly={!file.isWritable}
          onAddToChat={(selection) => addSelectionToChat(tabScopeKey, path, name, selection)}
        />
      )}
      <FileRemark isWritable={file.isWritable} hasMixedLineEnds={file.hasMixedLineEnds === true} />
    </>
  );
}

interface ReadingProps {
  path: string;
  render: (text: string) => React.ReactNode;
}

/** What is written and not saved yet reads along. */
function Reading({ path, render }: ReadingProps) {
  const doc = useOpenFiles(({ byPath }) => byPath[path]?.document?.state.doc);
  // A `Text` is immutable and stays the same object while only the caret moves, so the string is
  // built again just when the words change.
  const text = useMemo(() => doc?.toString() ?? "", [doc]);
  return render(text);
}

interface FileRemarkProps {
  isWritable: boolean;
  hasMixedLineEnds: boolean;
}

/** Says below the text what one should know before writing in it. */
function FileRemark({ isWritable, hasMixedLineEnds }: FileRemarkProps) {
  const { t } = useTranslation("kivcode");
  // The remark on line ends matters only to a file that can be saved. A read-only file with mixed
  // ones is simply called read-only.
  if (isWritable && !hasMixedLineEnds) return null;
  return (
    <p className="shrink-0 border-t border-line px-4 py-1.5 text-sm text-muted">
      {isWritable
        ? t("file.mixedLineEnds", "这个文件的换行符不一致，保存时会统一")
        : t("file.readOnly", "只读文件")}
    </p>
  );
}

/** The longest text that is quoted to the agent; it reads more in the file itself. */
const LONGEST_QUOTE = 10_000;

/**
 * Hands the selected lines to the chat as a reference, such as "a.ts:3-7". The id is made of path
 * and lines, so two selections within the same lines share one. A long quote is cut, but `meta`
 * keeps the whole range, and the rest can be looked up in the file.
 */
function addSelectionToChat(
  tabScopeKey: string,
  path: string,
  name: string,
  { text, startLine, endLine }: SelectionSnapshot,
): void {
  const label = `${name}:${startLine}-${endLine}`;
  const ref = {
    id: `code_selection:${path}:${startLine}-${endLine}`,
    type: "code_selection",
    resourceId: path,
    label,
    preview: text.slice(0, LONGEST_QUOTE),
    meta: { startLine, endLine, language: resolveCodeLanguage(name) },
  };
  injectContextIntoChat(ref, { tab: localFileTab(path), tabScopeKey });
}
