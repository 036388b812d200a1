import { type ComponentProps, createContext, use } from "react";
import { guestShareOf } from "#src/chat/runtime/sharedSessionAccess.ts";
import { LocalPicture } from "#src/files/localPicture.tsx";
import { resolveMarkdownAssetUrl } from "#src/files/markdownAssets.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { useWorkFolder } from "#src/opening/workFolder.ts";
import { isAbsolutePath } from "#src/services/paths.ts";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { Picture } from "#src/ui/picture.tsx";

/** The tab scope of the conversation that an answer belongs to. */
export const AnswerScope = createContext<string | null>(null);

/** What an agent has drawn into a file of its folder shows where the answer names it. */
export function AnswerPicture(props: ComponentProps<"img">) {
  const scopeKey = use(AnswerScope);
  const folder = useWorkFolder(scopeKey && resolveTabScopeSpaceId(scopeKey), scopeKey ?? "");
  const { src = "", alt = "" } = props;
  const sessionId = scopeKey && scopeSessionId(scopeKey);
  const isOfColleague = Boolean(sessionId && guestShareOf(sessionId));
  const address = isOfColleague ? "" : resolveMarkdownAssetUrl(src, isAbsolutePath(src) ? "" : folder);
  const picture = <Picture {...props} />;
  if (!address.startsWith("norvane-file:")) return picture;
  return (
    <LocalPicture
      address={address}
      alt={alt}
      className="max-h-120 max-w-full rounded-card"
      fallback={picture}
    />
  );
}
