/*
 * Picks one notice for the trouble a document is in, by early returns: first by the kind of
 * trouble, then by the code of a failed save. Its buttons start work on the document and drop a
 * rejected promise. The row keeps no state, so it changes only when its owner passes other props.
 */
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { saveAsUtf8, saveDocument, settleChanged } from "../documents/documents.ts";
import type { DocumentTrouble } from "../documents/openFiles.ts";

export interface TroubleRowProps {
  path: string;
  trouble: DocumentTrouble;
  encoding: string;
  /**
   * Held by the owner: the button only asks for the opposite through onCompare and shows as
   * pressed once this prop has changed.
   */
  isComparing: boolean;
  onCompare: (isComparing: boolean) => void;
}

/** Says above the text what keeps it from being saved, and what helps. */
export function TroubleRow({ path, trouble, encoding, isComparing, onCompare }: TroubleRowProps) {
  const { t } = useTranslation("kivcode");
  // "as const" keeps the literal types that the notice's props ask for.
  const look = { tone: "warning", size: "sm", className: "mx-3 mb-2 shrink-0 flex-wrap" } as const;
  // Neither text is given up until a side is picked: "theirs" or "mine" goes to settleChanged,
  // while comparing only changes what is shown.
  if (trouble.kind === "changed")
    return (
      <StatusNotice
        {...look}
        title={t("changed.title", "文件已在别处更改")}
        description={t("changed.hint", "你还有未保存的改动，两边的内容都还在。")}
        actions={
          <>
            <Button size="small" aria-pressed={isComparing} onClick={() => onCompare(!isComparing)}>
              {t("changed.compare", "比较")}
            </Button>
            <Button size="small" onClick={() => ignoringFailure(settleChanged(path, "theirs"))}>
              {t("changed.takeTheirs", "采用新的")}
            </Button>
            <Button size="small" onClick={() => ignoringFailure(settleChanged(path, "mine"))}>
              {t("changed.keepMine", "保留我的")}
            </Button>
          </>
        }
      />
    );
  if (trouble.kind === "gone")
    return (
      <StatusNotice
        {...look}
        title={t("gone.title", "文件已不在原处")}
        description={t("gone.hint", "它可能已被移动或删除。保存会重新创建它。")}
      />
    );
  // No button here, as the only way on is to copy the text elsewhere.
  if (trouble.kind === "replaced")
    return (
      <StatusNotice
        {...look}
        title={t("replaced.title", "文件已被替换")}
        description={t("replaced.hint", "那里现在是无法编辑的内容。你的文字还在，可以复制到别处保存。")}
      />
    );
  // Offers another encoding instead of a retry, which would meet the same characters again. An
  // encoding of "gbk" reads as "GBK" in the hint.
  if (trouble.code === "ENCODING")
    return (
      <StatusNotice
        {...look}
        title={t("encoding.title", "有些字符无法保存")}
        description={t("encoding.hint", "这个文件的编码是 {{encoding}}，其中没有这些字符。", {
          encoding: encoding.toUpperCase(),
        })}
        actions={
          <Button size="small" onClick={() => ignoringFailure(saveAsUtf8(path))}>
            {t("encoding.saveAsUtf8", "保存为 UTF-8")}
          </Button>
        }
      />
    );
  // What remains are failed saves that may work later, so all get a retry. tone stands after the
  // spread, or "warning" would win. A code that isn't listed shows trouble.error untranslated.
  return (
    <StatusNotice
      {...look}
      tone="danger"
      title={t("unsaveable.title", "保存失败")}
      description={
        trouble.code === "DISK_FULL"
          ? t("common:apiErrors.DISK_FULL", "磁盘已满，请腾出空间后重试")
          : trouble.code === "NO_CONNECTION"
            ? t("common:apiErrors.NO_CONNECTION", "连不上 Norvane 服务器，什么都没有改变，请稍后重试")
            : ["EACCES", "EPERM", "EROFS"].includes(trouble.code ?? "")
              ? t("unsaveable.protected", "没有写入这个文件的权限。")
              : trouble.error
      }
      actions={
        <Button size="small" onClick={() => ignoringFailure(saveDocument(path))}>
          {t("unsaveable.retry", "重试")}
        </Button>
      }
    />
  );
}

/** Ignores a failure that this row says already. */
const ignoringFailure = (work: Promise<void>) => void work.catch(() => undefined);
