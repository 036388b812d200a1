/*
 * Shows a dot until the import page has been seen, provided that no archive exists and detection
 * finds something. The hooks run on every render, so each step is held back through its argument
 * instead of being skipped.
 */
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { useExternalArchives, useExternalImportDetection } from "./queries.ts";
import { useImportHintStore } from "./useImportHintStore.ts";

/** A dot, as long as something could come over and the person has never looked. */
export default function ImportHint() {
  const { t } = useTranslation("sidebar");
  const { isSeen } = useImportHintStore();
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganization()?.id);
  const { data: archives } = useExternalArchives(isSeen ? undefined : organizationId);
  // True only for a list known to be empty: while archives is still undefined, the comparison
  // gives false.
  const isThere = useExternalImportDetection(!isSeen && archives?.length === 0);
  if (isSeen || !isThere) return null;
  return (
    <span
      role="img"
      aria-label={t("primaryNav.importDataDetected", "导入数据（检测到可导入的历史）")}
      data-testid="sidebar-import-data-indicator"
      className="block size-[7px] rounded-full bg-mark"
    />
  );
}
