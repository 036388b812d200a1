/*
 * A local app is started through the host and its page shown in a frame. The query yields the
 * app's name, html and site; until then a spinner stands there, or a failure with a retry.
 * Messages go both ways: the workspace's name goes in, while a ready signal or a notice comes out.
 */
import { useQuery } from "@tanstack/react-query";
import { useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { isRecord, text } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { ForeignFrame } from "#src/files/foreignFrame.tsx";
import { failureText } from "#src/services/failureText.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";

const LONGEST_NOTICE = 300;

/** An app that somebody else has written. It hears the workspace's name, shows notices after a press, and that is all. */
export default function LocalAppPane({ appId, spaceId }: { appId: string; spaceId: string | null }) {
  const { t } = useTranslation("settings");
  const spaceName = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId)?.name ?? "");
  const [askedAt, setAskedAt] = useState(0);
  // The object stays the same until the name or the time changes, so a new askedAt makes a new
  // message even where the name has not changed.
  const message = useMemo(() => ({ workspace: { name: spaceName }, askedAt }), [spaceName, askedAt]);
  const {
    data: app,
    error,
    refetch,
  } = useQuery({
    queryKey: ["local-app", appId],
    // React Query takes undefined for a failed query, so a missing host or answer becomes null,
    // which leaves the spinner up.
    queryFn: async () => (await norvane()?.appCenter?.ensureRunning?.(appId)) ?? null,
    retry: false,
  });
  if (error)
    return (
      <div className="p-4">
        <LoadFailure
          title={failureText(error, t("appCenter.openFailed", "无法打开应用"))}
          onRetry={() => void refetch()}
        />
      </div>
    );
  if (!app) return <Spinner late className="m-auto" />;
  return (
    <ForeignFrame
      kind="web"
      title={app.name}
      html={app.html}
      site={app.site}
      message={message}
      onMessage={(data, isPressed) => {
        // The page can post a value of any shape, so nothing is read from it before this check.
        if (!isRecord(data)) return;
        // its scripts may have come later than the first word
        if (data["ready"] === true) setAskedAt(Date.now());
        const words = text(data["toast"]);
        if (words && isPressed) toast.info(app.name, { description: words.slice(0, LONGEST_NOTICE) });
      }}
      className="flex-1"
    />
  );
}
