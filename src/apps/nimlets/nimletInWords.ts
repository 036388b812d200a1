import { strings } from "#src/bridge/values.ts";
import i18n from "#src/services/i18n.ts";
import { listed } from "#src/services/phrases.ts";

/** What a helper that an agent wants to install may do, and its texts, for the person who decides on it. */
export function nimletInWords({
  name,
  description,
  sites,
  panel_html,
  content_script,
  background_script,
  agent_instructions,
  replaces,
  ...rest
}: Readonly<Record<string, unknown>>): Record<string, unknown> {
  const parts = {
    name,
    // the other one is known by its number, and has the same name
    [i18n.t("nimlets:tool.replaces", "替换现有的")]: replaces && name,
    [i18n.t("nimlets:editor.description", "说明")]: description,
    [i18n.t("nimlets:editor.tabs.sites")]:
      strings(sites).length > 0 && i18n.t("nimlets:install.sites", { sites: listed(strings(sites)) }),
    [i18n.t("nimlets:editor.tabs.panelHtml")]: panel_html,
    [i18n.t("nimlets:editor.tabs.contentScript")]: content_script,
    [i18n.t("nimlets:editor.tabs.backgroundScript")]: background_script,
    [i18n.t("nimlets:editor.tabs.agentInstructions")]: agent_instructions,
  };
  return { ...rest, ...Object.fromEntries(Object.entries(parts).filter(([, words]) => words)) };
}
