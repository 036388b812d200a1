/*
 * Turns a version record into the two texts that name it: what it is called and who made it. The
 * language is read from the shared i18n instance at each call, so a text kept from before doesn't
 * follow a change of language.
 */
import type { VersionRecord } from "#protocol/api/version.ts";
import i18n from "#src/services/i18n.ts";
import type { VersionPanelLabels } from "./versionLabels.ts";
import type { TitledVersion } from "./versionSource.ts";

type ShownVersion = Pick<VersionRecord, "name" | "number"> & Pick<TitledVersion, "title">;

export const nameOfVersion = ({ name, title, number }: ShownVersion): string =>
  name ?? title ?? i18n.t("collab:version.numbered", "版本 {{number}}", { number });

/** The people and agents who made it, as far as they have names. */
export function editorsOf(
  { editors, editor_type: type }: Pick<VersionRecord, "editors" | "editor_type">,
  labels: Pick<VersionPanelLabels, "editorAI" | "editorSystem" | "editorUser">,
): string {
  const anybody = { agent: labels.editorAI, system: labels.editorSystem, user: labels.editorUser };
  // An editor without a name reads as a user if there is an id, otherwise as AI.
  const names = editors.map(({ id, name }) => name || (id ? labels.editorUser : labels.editorAI));
  return names.length > 0 ? new Intl.ListFormat(i18n.language).format(names) : anybody[type];
}
