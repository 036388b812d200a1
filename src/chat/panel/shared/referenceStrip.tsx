/*
 * Lists the references kept for one session, share and signed-in person, and follows the store in
 * which they stand. Each has a button that takes it out of that store, which renders the strip
 * again. With nothing to list, it renders nothing.
 */
import { Paperclip, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import {
  buildSharedReferenceScope,
  useSharedWorkbenchReferenceStore,
} from "#src/chat/runtime/useSharedWorkbenchReferenceStore.ts";
import { IconButton } from "#src/ui/button.tsx";

/** Materials of the task to which the next message points. */
export function SharedWorkbenchReferenceStrip({
  sessionId,
  shareId,
}: {
  sessionId: string;
  shareId: string;
}) {
  const { t } = useTranslation("chat");
  const userId = useAuthStore((state) => state.user?.id);
  // Lookup and removal share this key, so a click takes the reference from the list that is shown.
  const scope = buildSharedReferenceScope(sessionId, shareId, userId) ?? "";
  // The fallback stands outside the selector: an array made inside would be a new one at each read
  // of the store, which counts as a change and renders again.
  const references = useSharedWorkbenchReferenceStore((state) => state.referencesByScope[scope]) ?? [];
  if (references.length === 0) return null;
  const { removeReference } = useSharedWorkbenchReferenceStore.getState();
  return (
    <ul
      aria-label={t("sharedWorkbench.references", "引用内容")}
      className="flex max-h-20 flex-wrap items-center gap-1 overflow-y-auto px-3 pt-2 text-sm"
    >
      <Paperclip size={14} aria-hidden className="text-muted" />
      {references.map(({ id, title }) => (
        <li key={id} className="flex max-w-48 items-center rounded-control border border-line pl-2">
          <span className="truncate" title={title}>
            {title}
          </span>
          <IconButton
            size="small"
            label={t("sharedWorkbench.removeReference", "移除引用「{{title}}」", { title })}
            onClick={() => removeReference(scope, id)}
          >
            <X size={12} />
          </IconButton>
        </li>
      ))}
      <li className="text-muted">{t("sharedWorkbench.referenceHint", "将随下一条消息发送")}</li>
    </ul>
  );
}
