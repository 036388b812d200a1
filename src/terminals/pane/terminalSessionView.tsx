/*
 * Gives a session's terminal screen a place in the document and connects it to the page around it.
 * The layout effect attaches the screen, keeps its size fitted and takes over pasting; its cleanup
 * undoes all of that when the session changes or the view goes. The later effects look up the
 * terminal's entry and rely on the layout effect having run first. Dropped files, spoken output
 * and the notice about restored history are handled beside the screen.
 */
import { X } from "lucide-react";
import { type DragEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useOpenLink } from "#src/opening/useOpenLink.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Spoken, type SpokenProps } from "#src/ui/spoken.tsx";
import { fitTerminal, showTerminal } from "../screen/createTerminal.ts";
import { followOutput } from "../screen/followOutput.ts";
import { getTerminalEntry } from "../screen/terminalCache.ts";
import { dropInto, pasteFrom } from "./insertFiles.ts";

const BANNER_MS = 3_000;

/** The place in a pane where the session's screen is. */
export function TerminalSessionView({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("terminal");
  const pane = useRef<HTMLDivElement>(null);
  const [isRestored, setRestored] = useState(false);
  const [isOver, setOver] = useState(false);
  const [told, setTold] = useState<SpokenProps>({ words: "" });

  // As an effect event it calls the latest link handler without being a dependency, so a new
  // handler doesn't detach and reattach the screen.
  const openLink = useEffectEvent(useOpenLink());

  useLayoutEffect(() => {
    const box = pane.current!;
    const hide = showTerminal(sessionId, box, {
      onRestored: () => setRestored(true),
      openLink: (address, isOutside) => openLink(address, isOutside),
    });
    let frame: number | undefined;
    const observer = new ResizeObserver(() => {
      // Several size changes before the next frame lead to one fit. `frame` is emptied first
      // inside the callback, so that a later change can ask for another.
      frame ??= requestAnimationFrame(() => {
        frame = undefined;
        fitTerminal(sessionId);
      });
    });
    observer.observe(box);
    const claim = () => getTerminalEntry(sessionId)?.connection.claim();
    window.addEventListener("focus", claim);
    // before the screen itself, which would type control characters too
    const paste = (event: ClipboardEvent) => {
      // Without clipboard data the event goes on to the screen as usual.
      if (!event.clipboardData) return;
      event.preventDefault();
      event.stopPropagation();
      void pasteFrom(sessionId, event.clipboardData);
    };
    box.addEventListener("paste", paste, { capture: true });
    return () => {
      hide();
      observer.disconnect();
      // A fit still waiting would otherwise run for a session this view no longer shows.
      if (frame !== undefined) cancelAnimationFrame(frame);
      window.removeEventListener("focus", claim);
      box.removeEventListener("paste", paste, { capture: true });
    };
  }, [sessionId]);

  // the screen may be made before this language's texts are there
  useEffect(() => {
    getTerminalEntry(sessionId)!.terminal.textarea!.ariaLabel = t("title", "终端");
  }, [sessionId, t]);
  useEffect(
    () =>
      followOutput(getTerminalEntry(sessionId)!.terminal, (words, isCut) => {
        // Output is spoken only while the focus is inside this pane, so other panes stay silent.
        if (!pane.current?.contains(document.activeElement)) return;
        const cut = isCut ? `${t("tooMuchOutput", "输出太多，无法逐行朗读")}\n` : "";
        // The new `of` object makes the props differ even when the same words come twice.
        setTold({ words: cut + words, of: {} });
      }),
    [sessionId, t],
  );

  // Closing the notice by hand also runs the cleanup, so no timer is left to cut short a later
  // notice.
  useEffect(() => {
    if (!isRestored) return;
    const timer = setTimeout(() => setRestored(false), BANNER_MS);
    return () => clearTimeout(timer);
  }, [isRestored]);

  // Browsers allow a drop only where dragover is cancelled, so without preventDefault onDrop would
  // not fire.
  const allow = (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    event.dataTransfer.dropEffect = "copy";
    setOver(true);
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- at the keyboard one types or pastes the path
    <div
      className="relative min-h-0 flex-1"
      onDragOver={allow}
      onDragLeave={() => setOver(false)}
      onDrop={(event) => {
        event.preventDefault();
        event.stopPropagation();
        setOver(false);
        void dropInto(sessionId, event.dataTransfer);
      }}
    >
      <div ref={pane} data-terminal-pane-slot={sessionId} className="absolute inset-x-3 top-0 bottom-1" />
      <Spoken {...told} />
      {isRestored && (
        <div
          role="status"
          className="absolute inset-x-3 top-0 flex animate-fade-in items-center justify-between gap-2 rounded-control bg-raised py-1 pr-1 pl-3 text-sm text-muted shadow-raised"
        >
          {t("restore.title", "已恢复历史输出（进程已断开）")}
          <IconButton size="small" label={t("restore.dismiss", "关闭")} onClick={() => setRestored(false)}>
            <X size={14} />
          </IconButton>
        </div>
      )}
      {isOver && (
        <div className="pointer-events-none absolute inset-1 flex items-center justify-center rounded-card border-2 border-line-strong bg-selected text-sm">
          {t("dragDrop.hint", "松开以插入文件路径")}
        </div>
      )}
    </div>
  );
}
