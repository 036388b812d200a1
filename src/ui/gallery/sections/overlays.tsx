import { Copy, MoreHorizontal, Pencil, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../button.tsx";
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
import { Popover, PopoverContent, PopoverTrigger } from "../../popover.tsx";
import { Sheet, SheetContent } from "../../sheet.tsx";
import { Tooltip } from "../../tooltip.tsx";
import { Example } from "../example.tsx";

export const title = "Overlays";

export default function Overlays() {
  const [sheet, setSheet] = useState(false);
  const [archived, setArchived] = useState(true);
  return (
    <>
      <Example name="Dialog">
        <Dialog>
          <DialogTrigger>
            <Button>Open dialog</Button>
          </DialogTrigger>
          <DialogContent closeLabel="关闭">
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
      <Example name="Menu">
        <Menu>
          <MenuTrigger>
            <IconButton label="More actions">
              <MoreHorizontal size={16} />
            </IconButton>
          </MenuTrigger>
          <MenuContent>
            <MenuLabel>Document</MenuLabel>
            <MenuItem icon={<Pencil />} shortcut="F2">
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
      <Example name="Popover, tooltip">
        <Popover>
          <PopoverTrigger>
            <Button>Popover</Button>
          </PopoverTrigger>
          <PopoverContent>Anything can stand here, and the tab key reaches it.</PopoverContent>
        </Popover>
        <Tooltip content="Eine Erklärung, die auch etwas länger sein darf und dann umbricht, statt zu verschwinden.">
          <Button>Hover me</Button>
        </Tooltip>
      </Example>
    </>
  );
}
