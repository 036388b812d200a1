/*
 * Shows one version of a document under its heading, either as full text or as a diff against the
 * text before it. The content comes from useVersionPreview, and the branches go from loading
 * through failed, unavailable and empty to the view itself. Which view opens depends on who edited
 * the version, until the reader presses the button.
 */
import { FileText, FileX } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useVersionPreview } from "../useVersionPreview.ts";
import { PreviewFailed } from "../previewFailed.tsx";
import { VersionHeading } from "../versionHeading.tsx";
import type { VersionPreviewProps } from "../versionSource.ts";
import { VersionDiffView } from "../versionDiffView.tsx";
import { VersionText } from "./versionText.tsx";

export default function DocumentPreview({ versionId, version }: VersionPreviewProps) {
  const { t } = useTranslation("collab");
  const { data, isLoading, retry } = useVersionPreview(versionId);
  // The choice is kept with the id it was made for, so it doesn't carry over to another version.
  const [chosen, setChosen] = useState<{ versionId: string; isDiff: boolean } | null>(null);
  if (!version) return <p className="text-muted">{t("version.loadingInfo", "加载版本信息...")}</p>;

  // An empty markdown counts as missing too, so the plain text steps in for it.
  const current = data?.markdown || data?.plaintext_preview || "";
  const previous = data?.previous_markdown || "";
  // Without an earlier text, or with an equal one, there is no diff and no button. An emptied
  // document can still be compared: current is "" while previous is not.
  const canCompare = previous !== "" && previous !== current;
  // an agent's work is checked, an old text of people's is read
  const byItself = version.editor_type === "agent";
  // An agent's version v1 opens as a diff. A press stores v1 with isDiff false and shows the full
  // text; on v2 that entry no longer matches, so v2 starts from its own default.
  const isDiff = canCompare && (chosen?.versionId === versionId ? chosen.isDiff : byItself);
  return (
    <>
      <VersionHeading version={version}>
        {canCompare && (
          <Button
            variant="quiet"
            icon={<FileText size={14} />}
            onClick={() => setChosen({ versionId, isDiff: !isDiff })}
          >
            {isDiff ? t("version.viewFullText", "查看全文") : t("version.viewDiff", "查看 diff")}
          </Button>
        )}
      </VersionHeading>
      {isLoading ? (
        <Spinner late label={t("version.loading", "加载中...")} className="mx-auto mt-12" />
      ) : !data ? (
        <PreviewFailed onRetry={retry} />
      ) : data.preview_unavailable ? (
        <EmptyState
          className="mt-12"
          icon={<FileX />}
          title={t("version.previewUnavailable", "此版本暂不支持内容预览")}
          description={data.reason || t("version.previewUnavailableHint", "此版本为二进制格式，无法生成预览")}
        />
      ) : !current && !previous ? (
        <p className="py-12 text-center text-muted">{t("version.noContent", "此版本无文本内容")}</p>
      ) : isDiff ? (
        <VersionDiffView current={current} previous={previous} />
      ) : (
        <VersionText text={current} assets={data.assets} />
      )}
    </>
  );
}
