/*
 * Pairs the roles that can be granted with their translated labels, for pickers and for showing a
 * present permission.
 */
import { useTranslation } from "react-i18next";
import type { Collaborator, SharedRole } from "#protocol/api/resource.ts";

/** What can be given to somebody, in words. */
export function usePermissions() {
  const { t } = useTranslation("common");
  const options: readonly { value: SharedRole; label: string }[] = [
    { value: "viewer", label: t("share.dialog.permission.viewer", "可查看") },
    { value: "editor", label: t("share.dialog.permission.editor", "可编辑") },
  ];
  // A permission outside the two options, such as a manager's, yields an empty string.
  const labelOf = (permission: Collaborator["permission"]) =>
    options.find(({ value }) => value === permission)?.label ?? "";
  return { options, labelOf };
}
