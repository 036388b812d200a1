import { RotateCw } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import type { IMMessage } from "../messages.ts";
import { useIMStore } from "../useIMStore.ts";

/** What can be done with a message, beside it. */
export function IMMessageActionBar({ message }: { message: IMMessage }) {
  const { t } = useTranslation("kivchat");
  if (message.is_deleted) return null;
  return (
    <div className="absolute top-0 right-0 flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
      {message._failed && (
        <IconButton
          label={t("retrySend", "重新发送")}
          onClick={() => void useIMStore.getState().retryFailedMessage(message)}
        >
          <RotateCw size={16} />
        </IconButton>
      )}
      <CopyButton text={message.content} label={t("copyText", "复制文字")} />
    </div>
  );
}
