/*
 * Shows the current thing of the shared lightbox store in a dialog over the window, with keys,
 * buttons and the wheel for moving on, zooming and closing. The store holds the list, the place in
 * it and a generation that tells one opening from another. Zoom is kept here and passed down with
 * the pan. What was first shown in an opening counts as chosen by the person and may load from
 * elsewhere at once; what is reached by moving on has to ask.
 */
import { ChevronLeft, ChevronRight, ExternalLink, X, ZoomIn, ZoomOut } from "lucide-react";
import { type KeyboardEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { inPercent } from "#src/services/figures.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogTitle } from "#src/ui/dialog.tsx";
import { matchesKeys } from "#src/ui/keys.tsx";
import { FileIcon } from "../fileIcon.tsx";
import { type LightboxResource, useResourceLightboxStore } from "../useResourceLightboxStore.ts";
import { isForeign } from "./displayAddress.ts";
import { LightboxDownloadButton } from "./downloadButton.tsx";
import { copyShownImage } from "./imageView.tsx";
import { LightboxResourceBody } from "./lightboxBody.tsx";
import { useLightboxImagePan } from "./useLightboxImagePan.ts";

/**
 * The zoom buttons are disabled at these two bounds, and every zoom is held within them.
 */
const SMALLEST = 0.25;
const LARGEST = 8;
/**
 * Zooming multiplies and divides by the same number, so one step in and one out lead from 1 to
 * 1.25 and back to 1.
 */
const STEP = 1.25;

/** One thing after the other in a dark room, over the whole window. */
export default function LightboxOverlay() {
  const { t } = useTranslation("chat");
  const { resources, currentIndex, generation, close, next, prev } = useResourceLightboxStore();
  const item = resources[currentIndex];
  // The subscription returns its own way to unsubscribe, which the effect hands to React for when
  // the overlay goes.
  useEffect(() => useOrganizationStore.subscribe(closeWhenItChanges), []);
  // The id that showed when this generation began. Moving on changes the item but not this, so
  // coming back to it still counts as chosen.
  const [first, setFirst] = useState({ generation, id: item?.id });
  // Set while rendering, so React renders again before anything of the new opening shows with the
  // old choice. The comparison keeps it from going on forever.
  if (first.generation !== generation) setFirst({ generation, id: item?.id });
  // The scale is tied to the thing it was set for, so another one starts at 1 without an effect.
  // Only the last zoomed thing is remembered: from a at 2 to b gives 1, and back at a gives 2
  // unless b was zoomed meanwhile.
  const [zoom, setZoom] = useState({ id: item?.id, scale: 1 });
  const scale = zoom.id === item?.id ? zoom.scale : 1;
  // The generation is part of the key, so the same thing opened again counts as a new one for the
  // pan.
  const pan = useLightboxImagePan(scale, `${generation}/${item?.id}`);
  // Stands after all hooks, as their number must not change between renders.
  if (!item) return null;

  const canZoom = item.kind === "image" || item.kind === "widget";
  // Holds every wish within the bounds: at 8 a further step asks for 10 and stays at 8. The wheel
  // comes here too, with a factor that depends on the distance turned: 100 down gives about 0.82
  // of the scale, 100 up about 1.22.
  const zoomTo = (wanted: number) =>
    setZoom({ id: item.id, scale: Math.max(SMALLEST, Math.min(wanted, LARGEST)) });
  const answerKey = (event: KeyboardEvent) => {
    // Has to come before the check for modifiers, which would otherwise drop it, as this shortcut
    // is held with one.
    if (item.kind === "image" && matchesKeys(event.nativeEvent, "Mod+C")) return void copyShownImage(item);
    // Combinations with a modifier are left to the browser and the system. Within a player or a
    // field none of the keys below act, not only the arrows.
    if (event.ctrlKey || event.metaKey || event.altKey || movesByArrows(event.target)) return;
    // "=" zooms in as well because on many keyboards it is the plus key without Shift. For kinds
    // that can't be zoomed the spread adds nothing, so those keys do nothing.
    const actions: Partial<Record<string, () => void>> = {
      ArrowLeft: prev,
      ArrowRight: next,
      ...(canZoom && {
        "+": () => zoomTo(scale * STEP),
        "=": () => zoomTo(scale * STEP),
        "-": () => zoomTo(scale / STEP),
        "0": () => zoomTo(1),
      }),
    };
    actions[event.key]?.();
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <DialogContent
        aria-describedby={undefined}
        closeClassName="hidden"
        className="inset-0 m-0 flex h-full max-h-none w-full max-w-none flex-col gap-0 overflow-hidden rounded-none border-0 bg-dark-room p-0 data-[state=open]:animate-fade-in"
        onKeyDown={answerKey}
        onOpenAutoFocus={(event) => {
          // the arrows work at once, and no button looks pressed
          event.preventDefault();
          // Since the default focus is prevented, the dialog itself must take it, or key presses
          // would not reach its handler.
          if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
        }}
      >
        <DialogTitle className="sr-only">{t("preview.dialogLabel", "资源预览")}</DialogTitle>
        <header className="dark-room flex h-12 shrink-0 items-center gap-2 pr-3 pl-4">
          <FileIcon name={item.name} />
          <span className="truncate font-semibold" title={item.name}>
            {item.name}
          </span>
          <Place />
          <span className="flex-1" />
          {canZoom && <ZoomKeys scale={scale} onChange={zoomTo} />}
          {isForeign(item) && <OpenInBrowser item={item} />}
          <LightboxDownloadButton item={item} />
          <IconButton label={t("preview.close", "关闭")} shortcut="Escape" onClick={close}>
            <X size={16} />
          </IconButton>
        </header>
        <div className="flex min-h-0 flex-1 items-stretch">
          {resources.length > 1 && (
            <Way label={t("preview.prev", "上一个")} Icon={ChevronLeft} onClick={prev} />
          )}
          {/* oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-static-element-interactions -- Escape does the same */}
          <div
            className="relative flex min-w-0 flex-1 items-center justify-center overflow-hidden"
            // beside what shows
            onClick={(event) => event.target === event.currentTarget && close()}
            onDoubleClick={({ target }) =>
              item.kind === "image" && target instanceof HTMLImageElement && zoomTo(scale > 1 ? 1 : 2)
            }
            onWheel={({ deltaY }) => item.kind === "image" && zoomTo(scale * Math.exp(-deltaY / 500))}
          >
            <LightboxResourceBody
              key={`${generation}/${item.id}`}
              item={item}
              scale={scale}
              pan={pan}
              isChosen={first.id === item.id}
            />
          </div>
          {resources.length > 1 && (
            <Way label={t("preview.next", "下一个")} Icon={ChevronRight} onClick={next} />
          )}
        </div>
      </DialogContent>
    </Dialog>
  );
}

/** What shows belongs to the organisation that is left. */
function closeWhenItChanges(
  now: ReturnType<typeof useOrganizationStore.getState>,
  before: ReturnType<typeof useOrganizationStore.getState>,
): void {
  // Compares ids, so new data for the same organisation leaves the lightbox open. Going from none
  // to one, or back, closes it.
  if (now.selectedOrganization?.id !== before.selectedOrganization?.id)
    useResourceLightboxStore.getState().close();
}

/** Players, fields and what scrolls have their own use for them. */
const movesByArrows = (target: EventTarget): boolean =>
  target instanceof Element &&
  target.closest("input, textarea, select, video, audio, [tabindex='0']") !== null;

/** Which of the things this is, and from how many messages they are. */
function Place() {
  const { t } = useTranslation("chat");
  const { resources, currentIndex, showNavMeta } = useResourceLightboxStore();
  // A single thing needs no count, and an opening can switch the count off altogether.
  if (!showNavMeta || resources.length < 2) return null;
  // Things without a message add nothing, and a message counts once however much it holds: from m,
  // m and none the size is 1.
  const sources = new Set(resources.flatMap(({ sourceMessageId }) => sourceMessageId ?? []));
  return (
    <span className="flex gap-2 text-muted tabular-nums" aria-live="polite">
      <span>
        {t("preview.indexLabel", "{{current}} / {{total}}", {
          current: currentIndex + 1,
          total: resources.length,
        })}
      </span>
      {sources.size > 0 && <span>{t("preview.fromTurn", { count: sources.size })}</span>}
    </span>
  );
}

/**
 * Gives back the scale it wants and keeps none itself; the caller holds it within the bounds.
 */
function ZoomKeys({ scale, onChange }: { scale: number; onChange: (scale: number) => void }) {
  const { t } = useTranslation("chat");
  return (
    <>
      <IconButton
        label={t("preview.zoomOut", "缩小")}
        shortcut="-"
        disabled={scale <= SMALLEST}
        onClick={() => onChange(scale / STEP)}
      >
        <ZoomOut size={16} />
      </IconButton>
      <Button
        variant="quiet"
        title={t("preview.zoomReset", "原始大小")}
        className="w-14 px-0 tabular-nums"
        onClick={() => onChange(1)}
      >
        {inPercent(scale)}
      </Button>
      <IconButton
        label={t("preview.zoomIn", "放大")}
        shortcut="+"
        disabled={scale >= LARGEST}
        onClick={() => onChange(scale * STEP)}
      >
        <ZoomIn size={16} />
      </IconButton>
    </>
  );
}

/** What was taken for a file may be a page. */
function OpenInBrowser({ item }: { item: LightboxResource }) {
  const { t } = useTranslation("chat");
  return (
    <IconButton
      label={t("preview.openInBrowser", "在浏览器中打开")}
      onClick={() => void norvane()?.openExternal?.(item.url)}
    >
      <ExternalLink size={16} />
    </IconButton>
  );
}

function Way({ label, Icon, onClick }: { label: string; Icon: typeof ChevronLeft; onClick: () => void }) {
  return (
    <span className="dark-room flex w-16 shrink-0 items-center justify-center">
      <IconButton size="large" label={label} onClick={onClick}>
        <Icon size={20} />
      </IconButton>
    </span>
  );
}
