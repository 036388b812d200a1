import { useTranslation } from "react-i18next";
import { useDisplayNames } from "#src/accounts/userProfileCache.ts";
import { useIMStore } from "./useIMStore.ts";

const NOBODY: readonly string[] = [];

/** Who writes right now. Its line stays free for it, so that nothing moves. */
export function TypingLine({ conversationId }: { conversationId: string }) {
  const { t } = useTranslation("kivchat");
  const names = Object.values(useDisplayNames(useIMStore((state) => state.typing[conversationId] ?? NOBODY)));
  return (
    <p className="mx-auto h-5 w-full max-w-190 truncate px-5 text-xs text-faint">
      {names.length === 1 && t("typing", "{{name}} 正在输入…", { name: names[0] })}
      {names.length > 1 && t("typingMultiple", "{{count}} 人正在输入…", { count: names.length })}
    </p>
  );
}
