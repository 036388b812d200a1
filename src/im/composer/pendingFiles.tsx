/*
 * Draws the files of the next message as a row of removable chips, with their state and size. It
 * keeps nothing itself: the list and the progress come from the writing state, and a removal goes
 * to removePendingFile.
 */
import { CircleAlert, FileText, ImageIcon } from "lucide-react";
import { AttachedChip } from "#src/chat/composer/attachmentChips.tsx";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { removePendingFile } from "./sendWriting.ts";
import type { PendingFile } from "./writing.ts";

interface PendingFilesProps {
  conversationId: string;
  files: readonly PendingFile[];
  progress: number | null;
}

/** Each can be taken out, also while it is on its way. The first of these says how far all are. */
export function PendingFiles({ conversationId, files, progress }: PendingFilesProps) {
  // Undefined when nothing is on its way, and then no chip shows a percentage. Otherwise a
  // progress of 37.5 is shown as "38%".
  const current = files.find(({ isSending }) => isSending);
  return files.map((pending) => {
    const { id, file, isImage, isSending, hasFailed = false } = pending;
    // A failure hides the kind of file, and below it hides the spinner as well.
    const Icon = hasFailed ? CircleAlert : isImage ? ImageIcon : FileText;
    return (
      <AttachedChip
        key={id}
        sign={isSending && !hasFailed ? <Spinner size={14} /> : <Icon size={14} />}
        label={file.name}
        explanation={
          <>
            {file.name}
            <br />
            {formatFileSize(file.size)}
          </>
        }
        isFailed={hasFailed}
        remark={pending === current && progress !== null && `${Math.round(progress)}%`}
        onRemove={() => removePendingFile(conversationId, id)}
      />
    );
  });
}
