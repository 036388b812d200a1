/*
 * Shows the chat panel in a box that grows out of the capsule's resting place and shrinks back
 * into it. The geometry functions give the box and the point of growth from the viewport, the
 * stored placement and the capsule's size. The host decides when it opens and how long it stays;
 * this component asks to be closed through onCollapse, on Escape or by its button. A second button
 * leaves the floating view for the split one.
 */
import { Columns2, Minus } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { focusComposer } from "#src/chat/composer/focusComposer.ts";
import { ChatPanel } from "#src/chat/panel/chatPanel.tsx";
import { scopeSessionId } from "#src/shell/conversationScopes.ts";
import { useUIStore } from "#src/shell/useUIStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { typedKey } from "#src/ui/ime.ts";
import { revealConversation } from "../tasks/viewMode.ts";
import { capsuleAt, overlaySizeIn, placeAgentChatOverlay, type Size } from "./geometry.ts";

interface AgentChatOverlayProps {
  scopeKey: string;
  spaceId: string;
  organizationId: string;
  viewport: Size;
  /** The size of the capsule when the person pressed it. */
  capsule: Size;
  /**
   * True while the box is still mounted but already closed in the store.
   */
  isShrinking: boolean;
  onCollapse: () => void;
}

/** The conversation over the files. */
export function AgentChatOverlay({
  scopeKey,
  spaceId,
  organizationId,
  viewport,
  capsule,
  isShrinking,
  onCollapse,
}: AgentChatOverlayProps) {
  const { t } = useTranslation("chat");
  const placement = useUIStore((state) => state.agentChatCapsulePlacement);
  const setOpen = useUIStore((state) => state.setAppFocusChatOverlayOpen);
  const box = useRef<HTMLElement>(null);
  // The corner is worked out from the stored placement and not measured, as the capsule isn't
  // mounted while the conversation is open.
  const capsuleRect = { ...capsuleAt(placement, capsule, viewport), ...capsule };
  const place = placeAgentChatOverlay(viewport, overlaySizeIn(viewport), capsuleRect, placement.side);

  useEffect(() => {
    // Waits a frame before it focuses the composer. The cleanup calls that off, so a scope that
    // has just been left can't take the focus.
    const frame = requestAnimationFrame(() => focusComposer(scopeSessionId(scopeKey)));
    return () => cancelAnimationFrame(frame);
  }, [scopeKey]);
  const leave = useEffectEvent((event: KeyboardEvent) => {
    // An Escape that something within has already handled doesn't close the conversation too, nor
    // does a second one while it shrinks.
    if (event.defaultPrevented || typedKey(event) !== "Escape" || isShrinking) return;
    // a terminal or an editor beside it has an Escape of its own, and so have menus and questions
    const isHere = box.current?.contains(event.target as Node) || event.target === document.body;
    if (isHere) onCollapse();
  });
  // Registered once. The effect event sees the latest isShrinking and onCollapse, so the listener
  // needs no renewal when they change.
  useEffect(() => {
    const listener = (event: KeyboardEvent) => leave(event);
    window.addEventListener("keydown", listener);
    return () => window.removeEventListener("keydown", listener);
  }, []);

  return (
    <section
      ref={box}
      aria-label={t("capsule.expand", "打开对话")}
      inert={isShrinking}
      data-agent-chat-overlay=""
      style={{
        left: place.x,
        top: place.y,
        width: place.width,
        height: place.height,
        transformOrigin: place.transformOriginCss,
      }}
      className={cx(
        "pointer-events-auto absolute flex flex-col overflow-hidden rounded-dialog border border-line bg-surface shadow-floating transition-[scale,opacity] duration-(--motion-normal) ease-out starting:scale-50 starting:opacity-0 motion-reduce:scale-100!",
        isShrinking && "scale-50 opacity-0",
      )}
    >
      <ChatPanel
        spaceId={spaceId}
        organizationId={organizationId}
        headerActions={
          <>
            <IconButton
              label={t("capsule.backToSplit", "回到分屏")}
              onClick={() => {
                // Bypasses onCollapse: the overlay goes at once, without shrinking and without
                // giving the focus to the capsule.
                setOpen(scopeKey, false);
                revealConversation(scopeKey);
              }}
            >
              <Columns2 size={16} />
            </IconButton>
            <IconButton label={t("capsule.collapse", "收起")} onClick={onCollapse}>
              <Minus size={16} />
            </IconButton>
          </>
        }
      />
    </section>
  );
}
