import { Play } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { create } from "zustand";
import { isRecord } from "#src/bridge/values.ts";
import { ForeignFrame } from "#src/files/foreignFrame.tsx";
import {
  buildWidgetDocument,
  HIGHEST_WIDGET_PX,
  WIDGET_RESIZE,
  WIDGET_WRITE,
} from "#src/files/widgetDocument.ts";
import { useWidgetLetters } from "#src/files/widgetLetters.ts";
import { grantWidgetWish } from "#src/files/widgetWishes.ts";
import { Button } from "#src/ui/button.tsx";
import { useIsDark } from "#src/ui/useIsDark.ts";
import type { Widget } from "./readWidgetRecord.ts";

const UNKNOWN_PX = 120;

/** How high they were, so that nothing jumps when one comes into sight again. */
const heights = new Map<string, number>();

/** A widget that runs, in a frame that holds it. */
export function WidgetFrame({ widget, sessionId }: { widget: Widget; sessionId: string }) {
  const { t } = useTranslation("chat");
  const { id, title = t("richContent.widgetBadge", "图示"), code, isWritten } = widget;
  const theme = useIsDark() ? "dark" : "light";
  // while it is written, its code goes into the same page
  const whole = isWritten ? code : "";
  const hasLetters = useWidgetLetters();
  const page = useMemo(() => hasLetters && buildWidgetDocument(whole, { theme }), [whole, theme, hasLetters]);
  const written = useMemo(
    () => (isWritten ? undefined : { type: WIDGET_WRITE, html: code }),
    [isWritten, code],
  );
  const [height, setHeight] = useState(heights.get(id) ?? UNKNOWN_PX);
  const [isRunning, run] = useTurn(id);

  const hear = (data: unknown, isPressed: boolean) => {
    grantWidgetWish(data, isPressed, { widgetId: id, sessionId });
    if (!isRecord(data)) return;
    const { type, height: wanted } = data;
    if (type !== WIDGET_RESIZE || typeof wanted !== "number" || !(wanted > 0)) return;
    const next = Math.min(Math.ceil(wanted), HIGHEST_WIDGET_PX);
    heights.set(id, next);
    setHeight(next);
  };
  return (
    <div style={{ height }} className="mx-3 mb-3 flex">
      {isRunning ? (
        page && (
          <ForeignFrame
            kind="closed"
            html={page}
            title={title}
            message={written}
            onMessage={hear}
            className="flex-1"
          />
        )
      ) : (
        <Button className="m-auto" icon={<Play size={14} />} onClick={run}>
          {t("richContent.widgetRun", "运行")}
        </Button>
      )}
    </div>
  );
}

/** Most widgets that run at once: each takes a process of its own, and may work as hard as it likes. */
const MOST_RUNNING = 5;

/** The widgets in sight, the one that came or was started last at the end. */
const useInSight = create<{ ids: readonly string[] }>(() => ({ ids: [] }));
const without = (id: string) => useInSight.getState().ids.filter((other) => other !== id);

function useTurn(id: string): [isRunning: boolean, run: () => void] {
  const run = () => useInSight.setState({ ids: [...without(id), id] });
  useEffect(() => {
    useInSight.setState({ ids: [...without(id), id] });
    return () => useInSight.setState({ ids: without(id) });
  }, [id]);
  return [useInSight(({ ids }) => ids.slice(-MOST_RUNNING).includes(id)), run];
}
