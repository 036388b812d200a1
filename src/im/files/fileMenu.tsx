/*
 * Wraps its children in an area where a right click opens the entries of useFileEntries. The
 * pointer's position is its only state: null is closed, a point is open and anchored there. The
 * entries follow the store, so they can change while the menu is open.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import type { IMMessage } from "../model/messages.ts";
import { useFileEntries } from "./fileEntries.tsx";

/** Opens the menu of a message's file at the pointer. */
export function FileMenu({
  message,
  className,
  children,
}: {
  message: IMMessage;
  className?: string;
  children: ReactNode;
}) {
  const { t } = useTranslation("kivchat");
  const [place, setPlace] = useState<{ x: number; y: number } | null>(null);
  // Entries that don't apply come as `false`; unfiltered, a list of nothing but those would not
  // count as empty below.
  const entries = useFileEntries(message).filter(Boolean);
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the same entries stand behind a button
    <div
      className={className}
      onContextMenu={(event) => {
        // Returning before preventDefault leaves the browser's own menu to a message without
        // entries, such as a deleted one.
        if (entries.length === 0) return;
        event.preventDefault();
        setPlace({ x: event.clientX, y: event.clientY });
      }}
    >
      {children}
      <ContextMenu
        open={place !== null}
        anchorPosition={place}
        onClose={() => setPlace(null)}
        aria-label={
          message.message_type === MESSAGE_TYPE.IMAGE ? t("imageMenu", "图片菜单") : t("fileMenu", "文件菜单")
        }
      >
        <ContextMenuEntries entries={entries} />
      </ContextMenu>
    </div>
  );
}
