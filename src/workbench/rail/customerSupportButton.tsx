import { useQuery } from "@tanstack/react-query";
import { Headset } from "lucide-react";
import { type PointerEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { SYSTEM } from "#protocol/api/system.ts";
import { apiService } from "#src/services/api.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

/** How long the card stays behind the pointer: long enough to reach it. */
const CLOSE_DELAY_MS = 200;

/** The way to whoever runs Norvane for its people; only there where they offer one. */
export function CustomerSupportButton() {
  const { data } = useQuery({
    queryKey: ["support"],
    queryFn: () => apiService.call(SYSTEM.SUPPORT),
    staleTime: Infinity,
  });
  return data?.picture ? <Support picture={data.picture} /> : null;
}

/** The pointer alone shows the card for as long as it stays; a press keeps it open. */
function Support({ picture }: { picture: string }) {
  const { t } = useTranslation("sidebar");
  const [state, setState] = useState<"closed" | "looked at" | "kept">("closed");
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closing.current), []);
  const look = {
    onPointerEnter({ pointerType }: PointerEvent) {
      clearTimeout(closing.current);
      if (pointerType !== "touch") setState((now) => (now === "closed" ? "looked at" : now));
    },
    onPointerLeave() {
      closing.current = setTimeout(
        () => setState((now) => (now === "looked at" ? "closed" : now)),
        CLOSE_DELAY_MS,
      );
    },
  };
  const title = t("rail.customerSupportTitle", "联系客服");
  return (
    <Popover open={state !== "closed"} onOpenChange={(opens) => !opens && setState("closed")}>
      <PopoverTrigger
        {...look}
        onClick={(event) => {
          event.preventDefault();
          setState(state === "kept" ? "closed" : "kept");
        }}
      >
        <IconButton
          label={t("rail.customerSupport", "客服")}
          hasTooltip={state === "closed"}
          tooltipSide="right"
        >
          <Headset size={16} />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent
        {...look}
        aria-label={title}
        side="right"
        align="end"
        sideOffset={10}
        // whoever only looks goes on where they are
        onOpenAutoFocus={(event) => event.preventDefault()}
        className="w-auto text-center"
      >
        <h2 className="font-semibold">{title}</h2>
        <p className="mt-1 max-w-40 text-sm text-muted">
          {t("rail.customerSupportScan", "用手机扫码联系我们")}
        </p>
        <img
          src={picture}
          alt={t("rail.customerSupportCode", "客服二维码")}
          // a code is read on white alone
          className="mt-3 size-40 rounded-control bg-white object-contain"
        />
      </PopoverContent>
    </Popover>
  );
}
