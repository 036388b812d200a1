/*
 * Turns the capability banners that the runtime store holds for a conversation into notices and
 * gives them to the stack. Dismissing goes back to the store, whose changed state then drops the
 * notice here. The wording is chosen by feature, with the banner's own message as the last resort.
 */
import type { TFunction } from "i18next";
import { X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { dismissCapabilityBanner } from "#src/chat/runtime/capabilityBanners.ts";
import type { CapabilityBanner } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ChatNoticeStack } from "./chatNoticeStack.tsx";

/** What the conversation's model can't do, until the person has read it or chooses another one. */
export function CapabilityBannerHost({ sessionId }: { sessionId: string }) {
  const { t, i18n } = useTranslation("chat");
  // The fallback stands outside the selector: a new empty array made inside would look like a
  // changed value at each reading and cause needless renders.
  const banners = useChatRuntimeStore((state) => state.capabilityBannersBySessionId[sessionId]) ?? [];
  // The stack needs a distinct key for each notice, so it is made of kind, feature and fallback
  // together.
  const notices = banners
    .filter(({ isDismissed }) => !isDismissed)
    .map((banner) => (
      <StatusNotice
        key={`${banner.kind}:${banner.feature}:${banner.fallback_to}`}
        size="sm"
        description={wordsOf(banner, t, i18n.language)}
        actions={
          <IconButton
            label={t("capability.banner.dismiss", "关闭提示")}
            onClick={() => dismissCapabilityBanner(sessionId, banner)}
          >
            <X size={14} aria-hidden />
          </IconButton>
        }
      />
    ));
  return <ChatNoticeStack notices={notices} />;
}

function wordsOf(
  { feature, message, model_name: model, tokens }: CapabilityBanner,
  t: TFunction<"chat">,
  language: string,
): string {
  // Digits are grouped for the person's language: 8192 becomes "8,192" in English. Without a token
  // count the value stays undefined.
  if (feature === "context_window")
    return t("capability.banner.smallWindow", { model, tokens: tokens?.toLocaleString(language) });
  if (feature === "function_calling")
    return t("capability.banner.noTools", {
      model,
      defaultValue: "{{model}} 不能使用工具，只能用文字回答。",
    });
  if (feature === "thinking")
    return t("capability.banner.noEffort", {
      model,
      defaultValue: "{{model}} 自行决定思考强度，你的选择不起作用。",
    });
  if (feature === "vision")
    return t("capability.banner.noPictures", { model, defaultValue: "{{model}} 看不到你添加的图片。" });
  if (feature === "documents")
    return t("capability.banner.noDocuments", {
      model,
      defaultValue: "{{model}} 无法读取你添加的部分文件。",
    });
  // A feature without words of its own here still gets a notice, in the text that came with the
  // banner.
  return message;
}
