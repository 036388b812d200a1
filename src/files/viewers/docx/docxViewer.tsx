/*
 * Loads a document's bytes and hands them to a frame, which draws them and reports back by
 * message. Until the bytes are there a spinner shows, and a load that fails shows its error
 * instead. After that the outcome comes from the frame alone: it stays hidden under a second
 * spinner until it says "shown", and a "failed" replaces it with a notice.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { isRecord } from "#src/bridge/values.ts";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { ForeignFrame } from "../../foreignFrame.tsx";
import { NotShown } from "../notShown.tsx";
import { readViewedFile, useLoaded, type ViewedFile } from "../viewedFile.ts";
import { isDamagedDocx } from "./outcome.ts";

export type DocxViewerProps = ViewedFile & { fileName?: string; className?: string };

const MAX_BYTES = 50 * 1024 * 1024;

/** A text document, page by page, in a frame that its contents can't leave. */
export default function DocxViewer({ data, filePath, fileName = "DOCX", className }: DocxViewerProps) {
  const { result: bytes, error } = useLoaded(data ?? filePath, read);
  return (
    <div className={cx("relative flex h-full min-h-0 flex-1 flex-col bg-sunken", className)}>
      {bytes ? (
        <Document bytes={bytes} title={fileName} />
      ) : error ? (
        <NotShown error={error} />
      ) : (
        <Spinner size={20} className="m-auto text-muted" />
      )}
    </div>
  );
}

const read = (file: Uint8Array | string, signal: AbortSignal) => readViewedFile(file, MAX_BYTES, signal);

function Document({ bytes, title }: { bytes: Uint8Array; title: string }) {
  const { t } = useTranslation(["context", "chat"]);
  const [drawn, setDrawn] = useState<{ bytes: Uint8Array; failure?: string }>();
  // An outcome counts only for the very bytes it was stored with, so a new document starts again
  // at the spinner without any reset.
  const outcome = drawn?.bytes === bytes ? drawn : undefined;
  // Compared with undefined because an error's message may be empty and is still a failure.
  if (outcome?.failure !== undefined)
    return (
      <NotShown
        error={outcome.failure}
        title={
          isDamagedDocx(outcome.failure)
            ? t("file.damaged", "文件已损坏，或不是它名称所示的类型")
            : t("chat:preview.officeRenderFailed", "预览渲染失败")
        }
      />
    );
  // The frame is made invisible rather than left out: it has to run to report at all, and its
  // script measures page widths to fit them.
  return (
    <>
      {!outcome && <Spinner size={20} className="absolute inset-0 m-auto size-fit text-muted" />}
      <ForeignFrame
        kind="docx"
        bytes={bytes}
        title={title}
        onMessage={(message) => {
          const said = isRecord(message) ? message["norvane:docx"] : undefined;
          if (said === "shown") setDrawn({ bytes });
          if (said === "failed")
            setDrawn({ bytes, failure: String((message as { message?: unknown }).message) });
        }}
        className={cx("flex-1", !outcome && "invisible")}
      />
    </>
  );
}
