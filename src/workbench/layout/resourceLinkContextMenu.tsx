/*
 * Listens on the document for context menus over links and opens one menu for whichever link was
 * hit. The link element itself is kept in the state, since the opening entries don't open anything
 * themselves: they send a click to the link, with or without the control key, and leave the rest
 * to its handlers. Copying takes the address instead.
 */
import { Copy, ExternalLink, PanelRight } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { canShowWebPages, isWebAddress, withScheme } from "#src/opening/webTabs.ts";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";

interface OpenMenu {
  link: HTMLAnchorElement;
  at: { x: number; y: number };
}

/** The menu of every link in a text: what a press does, the same in the person's own program, and its address. */
export function ResourceLinkContextMenu() {
  const { t } = useTranslation("chat");
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  useEffect(() => {
    const open = (event: MouseEvent) => {
      // The target may be something inside the link, so the search goes upwards. Links that only
      // jump within the page are left out.
      const link =
        event.target instanceof Element &&
        event.target.closest<HTMLAnchorElement>("a[href]:not([href^='#'])");
      // marked text has the browser's menu, which copies it
      if (!link || event.defaultPrevented || getSelection()?.isCollapsed === false) return;
      event.preventDefault();
      const { left, bottom } = link.getBoundingClientRect();
      // A context menu asked for by keyboard may report 0, 0 as its position. It then opens at the
      // link's lower left corner, say 40, 120, and not in the corner of the window.
      const isByKey = event.clientX === 0 && event.clientY === 0;
      setMenu({ link, at: isByKey ? { x: left, y: bottom } : { x: event.clientX, y: event.clientY } });
    };
    // On the document in the bubbling phase, so a handler nearer to the link runs first and can
    // keep this menu away by preventing the default.
    document.addEventListener("contextmenu", open);
    return () => document.removeEventListener("contextmenu", open);
  }, []);

  // Reads the attribute as written, not the href property, which the browser would resolve against
  // the page's own address.
  const address = withScheme(menu?.link.getAttribute("href") ?? "");
  // the link itself knows where its text belongs
  const press = (ctrlKey: boolean) => () =>
    menu?.link.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, ctrlKey }));
  // Decides what the control key means for the entries below. For a web or mail address the plain
  // click goes outside and control asks for a tab; for the rest the plain click stays in the
  // workspace and control goes outside.
  const isOfWeb = /^(https?|mailto):/i.test(address);
  return (
    <ContextMenu open={menu !== null} anchorPosition={menu?.at} onClose={() => setMenu(null)}>
      <ContextMenuEntries
        entries={[
          !isOfWeb && {
            label: t("resourceLink.openInSpace", "在工作空间内打开"),
            icon: <PanelRight />,
            onSelect: press(false),
          },
          isWebAddress(address) &&
            canShowWebPages() && {
              label: t("resourceLink.openInTab", "在标签中打开"),
              icon: <PanelRight />,
              onSelect: press(true),
            },
          // what lies with Norvane has no other program
          !address.startsWith("norvane:") && {
            label: t("resourceLink.openExternal", "在外部应用打开"),
            icon: <ExternalLink />,
            onSelect: press(!isOfWeb),
          },
          {
            label: t("resourceLink.copy", "复制链接"),
            icon: <Copy />,
            onSelect: () => void copyText(address),
          },
        ]}
      />
    </ContextMenu>
  );
}
