/*
 * Shows a text field in place of a tree row, for a new name or a changed one. It takes the focus
 * when it appears, and every way out ends in onSubmit or onCancel; the owner then removes the
 * field. A name that fails the check keeps it open with the reason below.
 */
import { Check, X } from "lucide-react";
import { type ReactNode, useId, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { stemLength } from "#src/services/paths.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";
import { type NameError, nameError } from "./nameErrors.ts";
import { indentOf } from "./treeRow.tsx";

/** A menu that asked for the name still gives the focus back. */
const SETTLED_MS = 50;

export interface InlineNameInputProps {
  icon: ReactNode;
  /** The name until now; empty for something new. */
  name?: string;
  isDirectory: boolean;
  /** The folder where the thing lies, or will lie. */
  directory: string;
  /** The names that others have there. */
  taken: readonly string[];
  depth: number;
  /**
   * Gets a trimmed name that passed the check and differs from the old one.
   */
  onSubmit: (name: string) => void;
  onCancel: () => void;
}

/** A row of a tree in which something gets its name. Leaving it changes nothing. */
export function InlineNameInput({
  icon,
  name = "",
  isDirectory,
  directory,
  taken,
  depth,
  onSubmit,
  onCancel,
}: InlineNameInputProps) {
  const { t } = useTranslation(["context", "kivcode"]);
  const input = useRef<HTMLInputElement>(null);
  const errorId = useId();
  const [value, setValue] = useState(name);
  const [error, setError] = useState<NameError>();
  // Until this is true a blur doesn't cancel, or a closing menu that takes the focus would end the
  // field at once.
  const isSettled = useRef(false);
  // Runs before the browser paints, so the field first shows with its focus. The selection leaves
  // the ending out: for archive.tar.gz it covers archive.tar, and typing keeps .gz.
  useLayoutEffect(() => {
    const begin = () => {
      input.current?.focus();
      input.current?.setSelectionRange(0, stemLength(name, isDirectory));
    };
    begin();
    // By now the menu should be done with the focus. If it went elsewhere, it is fetched back
    // once; from here on, leaving counts as giving up.
    const timer = setTimeout(() => {
      isSettled.current = true;
      if (document.activeElement !== input.current) begin();
    }, SETTLED_MS);
    // Without this the timer could still call begin after the field is gone.
    return () => clearTimeout(timer);
  }, [name, isDirectory]);

  const submit = () => {
    const wanted = value.trim();
    // An empty or unchanged name is no error but a cancel. This must come before the check, since
    // the old name is itself among those taken and would be refused.
    if (!wanted || wanted === name) return onCancel();
    const wrong = nameError(wanted, directory, taken);
    if (wrong) return setError(wrong);
    onSubmit(wanted);
  };
  const label = isDirectory ? t("fileOps.folderName", "文件夹名") : t("fileOps.fileName", "文件名");
  return (
    <div className="py-px pr-1" style={{ paddingLeft: indentOf(depth) + 20 }}>
      <div
        className={cx(
          "flex h-6 items-center gap-1.5 rounded-control border bg-control pr-0.5 pl-1 text-muted",
          error ? "border-danger" : "border-ring",
        )}
      >
        {icon}
        <input
          ref={input}
          value={value}
          aria-label={label}
          placeholder={label}
          aria-invalid={error !== undefined}
          aria-describedby={error && errorId}
          spellCheck={false}
          onChange={(event) => {
            setValue(event.target.value);
            // The reason belonged to the earlier text; the new one is judged at the next submit.
            setError(undefined);
          }}
          onBlur={() => isSettled.current && onCancel()}
          onKeyDown={(event) => {
            // Keeps letters, Delete and the arrows from handlers further out, where they could act
            // on the tree.
            event.stopPropagation();
            const key = typedKey(event);
            if (key === "Enter") submit();
            if (key === "Escape") onCancel();
          }}
          className="h-full w-0 min-w-12 flex-1 bg-transparent text-foreground outline-none placeholder:text-faint"
        />
        {/* a press moves the focus, and with it the name would be gone */}
        <span className="flex" role="presentation" onPointerDown={(event) => event.preventDefault()}>
          <IconButton
            size="small"
            className="size-5"
            label={name ? t("folder.labels.rename", "重命名") : t("fileOps.confirmCreate", "确认新建")}
            tabIndex={-1}
            onClick={submit}
          >
            <Check size={14} />
          </IconButton>
          <IconButton
            size="small"
            className="size-5"
            label={name ? t("fileOps.cancelRename", "取消重命名") : t("fileOps.cancelCreate", "取消新建")}
            tabIndex={-1}
            onClick={onCancel}
          >
            <X size={14} />
          </IconButton>
        </span>
      </div>
      {error && (
        <p id={errorId} role="alert" className="py-1 text-sm text-danger">
          {t(`kivcode:fileOps.nameErrors.${error}`)}
        </p>
      )}
    </div>
  );
}
