import { Copy } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";

/** The least size of a picture that has a menu: smaller ones are signs and faces. */
const SMALLEST_PX = 64;

interface OpenMenu {
  picture: HTMLImageElement;
  at: { x: number; y: number };
}

/** The menu of every picture that somebody may want to take along, unless it has one of its own. */
export function PictureMenu() {
  const { t } = useTranslation("common");
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  useEffect(() => {
    const open = (event: MouseEvent) => {
      const { target: picture, clientX: x, clientY: y } = event;
      if (!(picture instanceof HTMLImageElement) || event.defaultPrevented) return;
      if (Math.max(picture.width, picture.height) < SMALLEST_PX) return;
      event.preventDefault();
      setMenu({ picture, at: { x, y } });
    };
    document.addEventListener("contextmenu", open);
    return () => document.removeEventListener("contextmenu", open);
  }, []);
  return (
    <ContextMenu open={menu !== null} anchorPosition={menu?.at} onClose={() => setMenu(null)}>
      <ContextMenuEntries
        entries={[
          {
            label: t("imagePreview.copy", "复制图片"),
            icon: <Copy />,
            onSelect: async () => {
              const address = menu?.picture.currentSrc;
              const { copyPicture } = await import("./copyPicture.ts");
              if (address) await copyPicture(address);
            },
          },
        ]}
      />
    </ContextMenu>
  );
}
