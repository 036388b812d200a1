/*
 * Shows a ready-made command that lists a table's records, with a button to copy it and one that
 * leads to the token settings. The address is built from the configured API base and the table's
 * id, so the example fits the table it was opened from.
 */
import { useTranslation } from "react-i18next";
import { RECORD } from "#protocol/api/table.ts";
import { API_BASE_URL, joinApiUrl } from "#src/services/apiConfig.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Code } from "#src/ui/code.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";

/** How other programs read this table's records. */
export function ApiInfoDialog({ tableId, onClose }: { tableId: string; onClose: () => void }) {
  const { t } = useTranslation("table");
  const { setRoute } = useSettingsSpaceStore();
  const address = joinApiUrl(API_BASE_URL, RECORD.LIST(tableId));
  // The escaped backslash and the line break after it make one shell command over two lines. The
  // token is only hinted at, so whoever copies this must put a real one in its place.
  const example = `curl "${address}?page_size=100" \\\n  -H "Authorization: Bearer nvt_…"`;
  // The dialog is open as long as it is mounted; the parent takes it away in `onClose`.
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("toolbar.apiInfo", "API 信息")}</DialogTitle>
          <DialogDescription>
            {t("apiInfo.description", "其他程序使用 API Token 读取和更改此表格的记录，例如：")}
          </DialogDescription>
        </DialogHeader>
        <div className="flex items-start gap-2 rounded-card border border-line bg-sunken pr-1 pl-3">
          <Code language="bash" text={example} className="min-w-0 flex-1" />
          <CopyButton text={example} className="mt-1" />
        </div>
        <DialogFooter>
          <Button onClick={() => setRoute({ category: "profile", section: "apiTokens" })}>
            {t("apiInfo.tokens", "管理 API Token")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
