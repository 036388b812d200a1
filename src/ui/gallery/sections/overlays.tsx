/*
 * Shows whatever lies above the page: dialogs, a sheet, menus, confirmations, a popover and a
 * tooltip. Some are controlled, with their open state held in the section component and changed by
 * buttons that stand outside them; the others open from a trigger of their own and need no state
 * here. The context menu differs again, as it opens at a point taken from the mouse event. A small
 * helper component gives a dialog a container of its own, so two of them can be compared in
 * neighbouring panes.
 */
import { Copy, FileText, MoreHorizontal, Pencil, Trash2 } from "lucide-react";
import { useRef, useState } from "react";
import { Button, IconButton } from "../../button.tsx";
import { ConfirmDialog } from "../../confirmDialog.tsx";
import { ContextMenu } from "../../contextMenu.tsx";
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
  DialogTrigger,
} from "../../dialog.tsx";
import { Field, Input } from "../../input.tsx";
import {
  Menu,
  MenuCheckboxItem,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  MenuSub,
  MenuSubContent,
  MenuSubTrigger,
  MenuTrigger,
} from "../../menu.tsx";
import { ContextMenuEntries } from "../../menuEntries.tsx";
import { MoreMenu } from "../../moreMenu.tsx";
import { OverlayContainerProvider } from "../../overlayContainer.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../popover.tsx";
import { Sheet, SheetContent } from "../../sheet.tsx";
import { Tooltip } from "../../tooltip.tsx";
import { Example } from "../example.tsx";

export const title = "Overlays";

/**
 * Holds the state for the controlled overlays only. The long dialog keeps its own state through
 * its trigger; its 60 paragraphs run from index 0 to 59 and are numbered 1 to 60, enough to make
 * the body scroll while header and footer stand outside it. Most menu items have no handler and
 * are there for their looks. Both confirmations return a promise that resolves after 1500 ms,
 * which leaves time to see how the dialog behaves while an answer is pending.
 */
export default function Overlays() {
  // Shared by two examples: the first button and the menu item with the shortcut F2 both open the
  // same dialog. The dialog reports its own closing through the same setter, so it can be opened
  // again afterwards.
  const [renaming, setRenaming] = useState(false);
  // The sheet has no trigger inside it, so the button next to it sets this, and the sheet sets it
  // back through `onOpenChange`.
  const [sheet, setSheet] = useState(false);
  // Starts as true so that the checkbox item is seen checked at the first opening; choosing it
  // flips the value, which lasts as long as the section is mounted.
  const [archived, setArchived] = useState(true);
  // Which of the two confirmations is open, or undefined for neither. One value for both means
  // that they can't be open together: with "destructive" the second compares as true and the first
  // as false. Their `onOpenChange` ignores its argument and clears the value, so whatever change a
  // dialog reports closes it.
  const [asking, setAsking] = useState<"default" | "destructive">();
  // Where the context menu opens, in viewport coordinates, and at the same time whether it is
  // open: null means closed. Keeping both in one value rules out an open menu without a position.
  // A press at 300, 200 stores exactly that pair, and closing puts null back.
  const [point, setPoint] = useState<{ x: number; y: number } | null>(null);
  return (
    <>
      <Example name="Dialog">
        <Button onClick={() => setRenaming(true)}>Open dialog</Button>
        <Dialog open={renaming} onOpenChange={setRenaming}>
          <DialogContent>
            <DialogHeader>
              <DialogTitle>Organisation umbenennen</DialogTitle>
              <DialogDescription>Der neue Name ist sofort für alle Mitglieder sichtbar.</DialogDescription>
            </DialogHeader>
            <Field label="Name">
              <Input defaultValue="Produktentwicklung" />
            </Field>
            <DialogFooter>
              <DialogClose>
                <Button>Abbrechen</Button>
              </DialogClose>
              <Button variant="primary">Umbenennen</Button>
            </DialogFooter>
          </DialogContent>
        </Dialog>
        <Dialog>
          <DialogTrigger>
            <Button>Long dialog</Button>
          </DialogTrigger>
          <DialogContent>
            <DialogHeader>
              <DialogTitle>服务条款</DialogTitle>
            </DialogHeader>
            <DialogScrollBody>
              {Array.from({ length: 60 }, (_, line) => (
                <p key={line}>第 {line + 1} 条</p>
              ))}
            </DialogScrollBody>
            <DialogFooter>
              <DialogClose>
                <Button variant="primary">同意</Button>
              </DialogClose>
            </DialogFooter>
          </DialogContent>
        </Dialog>
        <Button onClick={() => setSheet(true)}>Open sheet</Button>
        <Sheet open={sheet} onOpenChange={setSheet}>
          <SheetContent>
            <DialogHeader>
              <DialogTitle>Version history</DialogTitle>
            </DialogHeader>
          </SheetContent>
        </Sheet>
      </Example>
      <Example name="Dialog in a pane">
        <Pane name="Left" />
        <Pane name="Right" />
      </Example>
      <Example name="Menu">
        <Menu>
          <MenuTrigger>
            <IconButton label="More actions">
              <MoreHorizontal size={16} />
            </IconButton>
          </MenuTrigger>
          <MenuContent>
            <MenuLabel>Document</MenuLabel>
            <MenuItem icon={<Pencil />} shortcut="F2" onSelect={() => setRenaming(true)}>
              重命名
            </MenuItem>
            <MenuItem icon={<Copy />} disabled>
              Duplicate
            </MenuItem>
            <MenuSub>
              <MenuSubTrigger>Verschieben nach</MenuSubTrigger>
              <MenuSubContent>
                <MenuItem>Eigene Dokumente</MenuItem>
                <MenuItem>Team</MenuItem>
              </MenuSubContent>
            </MenuSub>
            <MenuCheckboxItem checked={archived} onCheckedChange={setArchived}>
              Show archived
            </MenuCheckboxItem>
            <MenuSeparator />
            <MenuItem icon={<Trash2 />} danger>
              删除
            </MenuItem>
          </MenuContent>
        </Menu>
      </Example>
      <Example name="Confirmation">
        <Button onClick={() => setAsking("default")}>Ask</Button>
        <Button onClick={() => setAsking("destructive")}>Ask before deleting</Button>
        <ConfirmDialog
          open={asking === "default"}
          onOpenChange={() => setAsking(undefined)}
          onConfirm={() => new Promise((resolve) => setTimeout(resolve, 1500))}
        />
        <ConfirmDialog
          open={asking === "destructive"}
          onOpenChange={() => setAsking(undefined)}
          variant="destructive"
          title="Organisation „Produktentwicklung“ löschen?"
          description="Alle Dokumente, Tabellen und Unterhaltungen gehen verloren. Das lässt sich nicht rückgängig machen."
          confirmText="Endgültig löschen"
          cancelText="Abbrechen"
          onConfirm={() => new Promise((resolve) => setTimeout(resolve, 1500))}
        >
          <Field label="Zur Bestätigung den Namen eingeben">
            <Input />
          </Field>
        </ConfirmDialog>
      </Example>
      <Example name="More">
        <MoreMenu entries={[{ label: "Rename" }, "separator", { label: "Delete", danger: true }]} />
      </Example>
      <Example name="Context menu">
        <button
          type="button"
          className="h-20 w-72 rounded-card border border-dashed border-line-strong text-muted"
          onClick={(event) => setPoint({ x: event.clientX, y: event.clientY })}
          onContextMenu={(event) => {
            // Without this the browser would show its own context menu as well, on top of the one
            // drawn here.
            event.preventDefault();
            // The same as for a plain click, so the menu can also be tried without a right button.
            // `clientX` and `clientY` count from the viewport, not from the button or the scrolled
            // page.
            setPoint({ x: event.clientX, y: event.clientY });
          }}
        >
          Press here
        </button>
        <ContextMenu
          open={point !== null}
          onClose={() => setPoint(null)}
          anchorPosition={point}
          placement="auto"
          header={{ title: "季度报告.docx", subtitle: "2.4 MB", icon: <FileText size={16} /> }}
        >
          <ContextMenuEntries
            entries={[
              { label: "Umbenennen", icon: <Pencil />, shortcut: "F2" },
              { label: "按名称排序", checked: true },
              {
                label: "Move to",
                entries: [
                  { label: "Team" },
                  { label: "More", entries: [{ label: "Archive" }, { label: "Household 2027" }] },
                ],
              },
              { label: "Copies", icon: <Copy />, suffix: "3", disabled: true },
              "separator",
              { label: "删除", icon: <Trash2 />, danger: true },
            ]}
          />
        </ContextMenu>
      </Example>
      <Example name="Popover, tooltip">
        <Popover>
          <PopoverTrigger>
            <Button>Popover</Button>
          </PopoverTrigger>
          <PopoverContent aria-label="Popover">
            Anything can stand here, and the tab key reaches it.
          </PopoverContent>
        </Popover>
        <Tooltip content="Eine Erklärung, die auch etwas länger sein darf und dann umbricht, statt zu verschwinden.">
          <Button>Hover me</Button>
        </Tooltip>
      </Example>
    </>
  );
}

/**
 * A bordered box whose dialog gets the box as its overlay container through the provider. The box
 * is `relative` and `overflow-hidden`, so what is positioned absolutely inside it is measured from
 * its edges and cut off there. Each pane has its own box and its own uncontrolled dialog, so the
 * left one can be open without the right one knowing. The explicit undefined for
 * `aria-describedby` tells that this dialog has no description on purpose.
 */
function Pane({ name }: { name: string }) {
  // The ref itself is handed on, not its element: during the first render `current` is still null,
  // and React fills it only once the box is in the document.
  const box = useRef<HTMLDivElement>(null);
  return (
    <div ref={box} className="relative h-64 w-80 overflow-hidden border border-line p-3">
      <OverlayContainerProvider containerRef={box}>
        <Dialog>
          <DialogTrigger>
            <Button>Export {name}</Button>
          </DialogTrigger>
          <DialogContent aria-describedby={undefined}>
            <DialogTitle>Export {name}</DialogTitle>
            <Field label="File">
              <Input />
            </Field>
          </DialogContent>
        </Dialog>
      </OverlayContainerProvider>
    </div>
  );
}
