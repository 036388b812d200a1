/*
 * Shows the outcome of a tool call that creates a Nimlet: its description and sites, a button to
 * the Nimlets tab, and its texts as code blocks. Everything is read from the call's input, with
 * the result consulted for the sites, so the card can show what is there before the call is done.
 */
import { useTranslation } from "react-i18next";
import { strings, text } from "#src/bridge/values.ts";
import type { ToolCardProps } from "#src/chat/runtime/toolCards.tsx";
import { listed } from "#src/services/phrases.ts";
import { openTab } from "#src/shell/openTab.ts";
import { Button } from "#src/ui/button.tsx";
import { CodeBlock } from "#src/ui/code.tsx";
import { NIMLETS } from "../tabTypes.ts";

/** What an agent has made for the person: where it works, a way there, and its texts to read. */
export default function CreatedNimletView({ call, tabScopeKey }: ToolCardProps) {
  const { t } = useTranslation(["nimlets", "chat"]);
  const { input, data, phase } = call;
  // The sites in the result win over those asked for; the input serves until a result names some.
  const sites = strings(data["sites"] ?? input["sites"]);
  const description = text(input["description"]);
  // Each entry holds title, highlighting language and raw input. The title is also the React key,
  // so titles must differ. Entries without text are left out below.
  const parts = [
    [t("editor.tabs.panelHtml"), "html", input["panel_html"]],
    [t("editor.tabs.contentScript"), "javascript", input["content_script"]],
    [t("editor.tabs.backgroundScript"), "javascript", input["background_script"]],
    [t("editor.tabs.agentInstructions"), "markdown", input["agent_instructions"]],
  ] as const;
  return (
    <div className="flex flex-col gap-2">
      <div className="ml-6 text-muted">
        {description && <p>{description}</p>}
        {sites.length > 0 && <p>{t("install.sites", { sites: listed(sites) })}</p>}
        {phase === "done" && tabScopeKey && (
          <Button
            variant="link"
            size="small"
            className="-ml-2"
            onClick={() => openTab(tabScopeKey, { type: NIMLETS, id: NIMLETS })}
          >
            {t("chat:richContent.open", "打开")}
          </Button>
        )}
      </div>
      {parts.map(
        ([title, language, words]) =>
          text(words) && (
            <CodeBlock
              key={title}
              wrap
              className="[&_pre]:max-h-60 [&_pre]:overflow-y-auto"
              title={title}
              language={language}
              text={String(words)}
            />
          ),
      )}
    </div>
  );
}
