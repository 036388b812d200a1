/*
 * The children of a wrapper appear only while the shared store's snapshot has items, and a badge
 * sums up updates and unseen apps from that same store. Just the wrapper connects to the host; the
 * badge shows what the store already holds.
 */
import { type ReactNode, useEffect } from "react";
import { useTranslation } from "react-i18next";
import { Badge } from "#src/ui/badge.tsx";
import { connectAppCenter, useAppCenterStore } from "./useAppCenterStore.ts";

/** Shows something only where a catalog has some apps. */
export function WhereAppsAre({ children }: { children: ReactNode }) {
  // connectAppCenter returns its own disconnect, which React runs on unmount.
  useEffect(connectAppCenter, []);
  return useAppCenterStore(({ snapshot }) => snapshot.items.length > 0) && children;
}

/** How many have a newer version, else that there are new ones. */
export function AppCenterHint() {
  const { t } = useTranslation("settings");
  const { snapshot, seenAppIds } = useAppCenterStore();
  const updates = snapshot.items.filter(({ status }) => status === "update-available").length;
  const fresh = snapshot.items.filter(
    ({ app, status, installedVersion }) =>
      status !== "coming-soon" && !installedVersion && !seenAppIds.includes(app.id),
  ).length;
  if (updates + fresh === 0) return null;
  const words = [
    t("appCenter.updates", "{{count}} 个更新", { count: updates }),
    t("appCenter.newApps", "{{count}} 个新应用", { count: fresh }),
  ];
  // With 2 updates and 3 new apps the badge reads 2; with no updates, 0 is falsy and the word for
  // new takes its place.
  return (
    <span title={words.join(" · ")}>
      <Badge>{updates || t("appCenter.isNew", "新")}</Badge>
    </span>
  );
}
