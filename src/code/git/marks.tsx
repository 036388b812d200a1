import { useTranslation } from "react-i18next";
import i18n from "#src/services/i18n.ts";
import { cx } from "#src/ui/className.ts";
import type { StatusLetter } from "./fileStatus.ts";

/** The colour of a file's state, in which its name is written, too. */
export const statusColor = (letter: StatusLetter): string => COLORS[letter] ?? "text-warning";

const COLORS: Record<string, string> = {
  A: "text-success",
  C: "text-success",
  D: "text-danger",
  U: "text-danger",
  "?": "text-success",
};

export function statusLabel(letter: StatusLetter): string {
  const labels: Record<string, () => string> = {
    A: () => i18n.t("kivcode:gitStatus.added", "已添加"),
    D: () => i18n.t("kivcode:gitStatus.deleted", "已删除"),
    R: () => i18n.t("kivcode:gitStatus.renamed", "已重命名"),
    C: () => i18n.t("kivcode:gitStatus.copied", "已复制"),
    U: () => i18n.t("kivcode:gitStatus.conflict", "有冲突"),
    "?": () => i18n.t("kivcode:gitStatus.untracked", "新文件，尚未纳入 Git"),
  };
  return (labels[letter] ?? (() => i18n.t("kivcode:gitStatus.modified", "已修改")))();
}

/** The letter at the end of a file's row: what has become of it since the last commit. */
export function GitLetter({ letter }: { letter: StatusLetter }) {
  const label = statusLabel(letter);
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={cx("w-3 shrink-0 text-center font-mono text-xs", statusColor(letter))}
    >
      {letter === "?" ? "A" : letter}
    </span>
  );
}

/** The dot at the end of a folder's row: something in it has changed. */
export function ChangedDot({ letters }: { letters: readonly StatusLetter[] }) {
  const { t } = useTranslation("kivcode");
  const label = t("gitStatus.folder", "其中有更改");
  const strongest = ["U", "D", "M", "R", "T", "A", "C"].find((letter) => letters.includes(letter)) ?? "?";
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={cx("mx-0.75 size-1.5 shrink-0 rounded-full bg-current", statusColor(strongest))}
    />
  );
}

export interface ChangedLineCountProps {
  added: number;
  deleted: number;
  className?: string;
}

/** "+13 −3"; nothing where no lines have changed. */
export function ChangedLineCount({ added, deleted, className }: ChangedLineCountProps) {
  if (added + deleted === 0) return null;
  return (
    <span className={cx("shrink-0 text-xs whitespace-nowrap tabular-nums", className)}>
      {added > 0 && <span className="text-success">+{added}</span>}
      {added > 0 && deleted > 0 && " "}
      {deleted > 0 && <span className="text-danger">−{deleted}</span>}
    </span>
  );
}
