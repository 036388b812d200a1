/*
 * Switches between the capsule and the open conversation over the files of one scope. Whether it
 * is open lives in the UI store per scope, while the measured viewport, the capsule's size and the
 * time of the last look are local. Expanding records the size of the capsule, from which the
 * overlay then grows; collapsing keeps the overlay mounted a little longer, so that both are there
 * while it shrinks.
 */
import { useEffect, useRef, useState } from "react";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { onScopeMoved } from "#src/shell/useSpaceContextTabsStore.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { AgentChatCapsule } from "./agentChatCapsule.tsx";
import { AgentChatOverlay } from "./agentChatOverlay.tsx";
import type { Size } from "./geometry.ts";

export interface AgentChatCapsuleHostProps {
  /** The scope of the files that have all the room. */
  scopeKey: string;
  spaceId: string;
  organizationId: string;
}

/** How long the conversation takes to shrink into its capsule. */
const SHRINKS_MS = 200;

// the first message of a new task comes from there
onScopeMoved((from, to) => {
  // Carries the open state along when a scope gets another key; otherwise the conversation would
  // close under the person's hands. A closed one leaves the new key untouched.
  const { appFocusChatOverlayOpenByScopeKey: open, setAppFocusChatOverlayOpen: setOpen } =
    useUIStore.getState();
  if (!open[from]) return;
  setOpen(from, false);
  setOpen(to, true);
});

/** Where only the files of a task show, its conversation floats over them: as a capsule, or open. */
export function AgentChatCapsuleHost({ scopeKey, spaceId, organizationId }: AgentChatCapsuleHostProps) {
  const [viewport, setViewport] = useState<Size | null>(null);
  // Used when the conversation is already open at the start, so that no click has told the real
  // size.
  const [capsule, setCapsule] = useState<Size>({ width: 240, height: 48 });
  // Starts at the mount and moves on at each collapse, so answers read in the open conversation
  // don't count as new.
  const [seenUntil, setSeenUntil] = useState(() => Date.now());
  const [isShrinking, setShrinking] = useState(false);
  const isOpen = useUIStore((state) => state.appFocusChatOverlayOpenByScopeKey[scopeKey] === true);
  const setOpen = useUIStore((state) => state.setAppFocusChatOverlayOpen);
  const sessionId = useChatStore((state) => state.currentSessionIdBySpaceId[spaceId] ?? null);
  useEffect(() => (sessionId ? attachMainStream(sessionId) : undefined), [sessionId]);
  useEffect(() => {
    // Opening again within this time leaves the overlay mounted, and it grows back from where it
    // is.
    if (!isShrinking) return undefined;
    const timer = setTimeout(() => setShrinking(false), SHRINKS_MS);
    return () => clearTimeout(timer);
  }, [isShrinking]);

  const layer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      // Until the first measurement the viewport is null and neither part is drawn, since both are
      // placed by its numbers.
      setViewport({ width, height });
    });
    observer.observe(layer.current!);
    return () => observer.disconnect();
  }, []);

  const collapse = () => {
    setSeenUntil(Date.now());
    setShrinking(true);
    // The capsule isn't in the document until this has been rendered, hence the wait for a frame
    // before it gets the focus.
    setOpen(scopeKey, false);
    // whoever came by the keyboard goes on there
    requestAnimationFrame(() =>
      layer.current?.querySelector<HTMLElement>("[data-agent-chat-capsule]")?.focus(),
    );
  };
  return (
    <div ref={layer} className="pointer-events-none absolute inset-x-0 top-10 bottom-0 z-(--layer-panel)">
      {viewport && (isOpen || isShrinking) && (
        <AgentChatOverlay
          {...{ scopeKey, spaceId, organizationId, viewport, capsule }}
          isShrinking={!isOpen}
          onCollapse={collapse}
        />
      )}
      {viewport && !isOpen && (
        <AgentChatCapsule
          {...{ sessionId, viewport }}
          seenUntilTs={seenUntil}
          onExpand={(size) => {
            setCapsule(size);
            setOpen(scopeKey, true);
          }}
        />
      )}
    </div>
  );
}
