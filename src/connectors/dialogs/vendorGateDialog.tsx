/*
 * Tells the person that a service isn't open for connecting yet, and why. The catalog entry's gate
 * is mapped to a text key, which is shown in a card between a general explanation and a note on
 * what follows. The dialog only informs: its button and any other way of closing it both end in
 * `onClose`, and nothing is saved.
 */
import { useTranslation } from "react-i18next";
import type { McpCatalogEntry, VendorGate } from "#protocol/connectors/catalog.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card } from "#src/ui/page.tsx";
import { serviceName } from "../data/serviceName.ts";

/**
 * Typed as a record over `VendorGate`, so a gate added to that type fails type checking until it
 * has a text here.
 */
const GATES: Record<VendorGate, TextKey> = {
  github_app: "space:mcpConnections.marketplace.vendorGate.github",
  vercel_approval: "space:mcpConnections.marketplace.vendorGate.vercel",
  canva_callback: "space:mcpConnections.marketplace.vendorGate.canva",
};

/**
 * An entry without a gate still gets a reason, the generic one.
 */
const vendorGateMessageKey = (gate: VendorGate | undefined): TextKey =>
  gate ? GATES[gate] : "space:mcpConnections.marketplace.vendorGate.generic";

interface VendorGateDialogProps {
  /**
   * The parent holds this state, so closing only takes effect when `onClose` makes it false.
   */
  open: boolean;
  entry: McpCatalogEntry;
  onClose: () => void;
}

/** Why a service can't be connected yet. */
export function VendorGateDialog({ open, entry, onClose }: VendorGateDialogProps) {
  // The gate texts go through `i18n` directly, as their keys already name the namespace.
  const { t, i18n } = useTranslation("space");
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-[440px]">
        <DialogHeader>
          <DialogTitle>
            {t("mcpConnections.marketplace.vendorGate.dialogTitle", "{{name}} 即将开放", {
              name: serviceName(entry),
            })}
          </DialogTitle>
          <DialogDescription>
            {t(
              "mcpConnections.marketplace.vendorGate.dialogDescription",
              "授权流程已就绪，但尚需完成厂商侧注册或审核后才能对用户开放。",
            )}
          </DialogDescription>
        </DialogHeader>
        <Card className="p-3">{i18n.t(vendorGateMessageKey(entry.vendorGate))}</Card>
        <StatusNotice
          title={t(
            "mcpConnections.marketplace.vendorGate.reuseHint",
            "开通后将复用与 Stripe / Notion 相同的「网页授权 → 探测工具」流程，无需另学一套。",
          )}
        />
        <DialogFooter>
          <Button variant="primary" onClick={onClose}>
            {t("mcpConnections.marketplace.vendorGate.gotIt", "知道了")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
