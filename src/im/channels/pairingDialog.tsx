/*
 * Shows a pairing that has been made already, as a link and as a code, each with a button to copy
 * it. It asks the server for nothing and changes nothing; closing is left to the caller.
 */
import { useTranslation } from "react-i18next";
import type { ChannelPairing } from "#protocol/api/channel.ts";
import { Button } from "#src/ui/button.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";

/** What lets one person write to an agent from a chat platform. */
export function PairingDialog({ pairing, onClose }: { pairing: ChannelPairing; onClose: () => void }) {
  const { t } = useTranslation("channel");
  const { code, link } = pairing;
  // Open while mounted, so a change of the open state can only be a wish to close, and onClose
  // takes it without looking at the value. The caller has to unmount the dialog then.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[440px]">
        <DialogHeader>
          <DialogTitle>{t("pairingTitle", "邀请一个人给 Agent 发消息")}</DialogTitle>
          <DialogDescription>
            {t("pairingHint", "把链接或配对码发给对方。只能使用一次，15 分钟内有效。")}
          </DialogDescription>
        </DialogHeader>
        <Field label={t("pairingLink", "链接")}>
          <Input readOnly value={link} trailing={<CopyButton text={link} />} />
        </Field>
        <Field label={t("pairingCode", "配对码")}>
          <Input readOnly value={code} trailing={<CopyButton text={code} />} />
        </Field>
        <DialogFooter>
          <Button variant="primary" onClick={onClose}>
            {t("pairingDone", "完成")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
