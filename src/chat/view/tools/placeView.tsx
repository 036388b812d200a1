import { useTranslation } from "react-i18next";
import { text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { Button } from "#src/ui/button.tsx";
import { GenericToolCard } from "./genericToolCard.tsx";
import { openFile } from "./openFile.ts";

/** Where something lies that a call has made, opened or deleted, and a way there. */
export function PlaceView(props: ToolCardProps) {
  const { t } = useTranslation("chat");
  const { call, tabScopeKey } = props;
  const { name, phase, input, data } = call;
  const link = text(data["link"]) ?? text(input["link"]);
  const path = text(data["path"]) ?? text(input["path"]);
  const place = path ?? text(data["title"]) ?? link;
  if (!place) return <GenericToolCard {...props} />;
  const open = () => void (link ? openResourceUrlInSpace(link, tabScopeKey) : openFile(place, tabScopeKey));
  return (
    <div className="ml-6 flex flex-wrap items-center gap-x-2 text-sm">
      <span className="[overflow-wrap:anywhere] text-muted">{place}</span>
      {phase === "done" && name !== "delete_file" && (
        <Button variant="link" size="small" onClick={open}>
          {t("richContent.open", "打开")}
        </Button>
      )}
    </div>
  );
}
