/*
 * Lets a Nimlet's maker edit its files, publish, withdraw or delete it, and shows the same files
 * read-only to others. Edits are kept apart from the stored Nimlet, which is read again while the
 * dialog is open, and the difference between the two decides what can be saved. Saving, publishing
 * and deleting all run through attempt, which reports the outcome and refreshes the stored data.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  LONGEST_NIMLET_FILE,
  NIMLET,
  NIMLET_FILES,
  type NimletDetail,
  type NimletFile,
} from "#protocol/api/nimlet.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { NewerText } from "#src/spaces/newerText.tsx";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Textarea } from "#src/ui/input.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { toast } from "#src/ui/toast.tsx";
import { refreshNimlets, useNimlet } from "./instances.ts";

/**
 * Gives each file as one string, so that sites can be edited and compared like the others, one
 * site to a line.
 */
const textOf = (nimlet: NimletDetail, file: NimletFile): string =>
  file === "sites" ? nimlet.sites.join("\n") : nimlet[file];

/** What a Nimlet consists of. Its maker changes it here, and all others read what they have installed. */
export function NimletEditorDialog({
  nimlet: opened,
  onClose,
}: {
  /**
   * The state at opening, shown until the query has data of its own.
   */
  nimlet: NimletDetail;
  onClose: () => void;
}) {
  const { t } = useTranslation("nimlets");
  // its agent may change it meanwhile, or the person elsewhere
  const { data: nimlet = opened } = useNimlet(opened.id);
  // Holds only files that have been typed in. The others keep following the stored text, also when
  // it changes while the dialog is open.
  const [written, setWritten] = useState<Partial<Record<NimletFile, string>>>({});
  // The stored text each edit began from. If it no longer matches the stored text while the file
  // is still changed, the newer text is handed to NewerText.
  const [bases, setBases] = useState<Partial<Record<NimletFile, string>>>({});
  const [isDeleting, setDeleting] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const { id, name, is_own } = nimlet;
  // Starts with the Nimlet's status and is then set from the server's answer in publish, so the
  // button changes its meaning only after the request has worked.
  const [status, setStatus] = useState(nimlet.status);
  // Compared by content: a file typed back to its stored text isn't changed any more. This list
  // enables the save button, tells the dialog that something is written, and names the files that
  // save sends.
  const changed = NIMLET_FILES.filter(
    (file) => (written[file] ?? textOf(nimlet, file)) !== textOf(nimlet, file),
  );
  const labels: Record<NimletFile, string> = {
    panel_html: t("editor.tabs.panelHtml", "UI 面板"),
    content_script: t("editor.tabs.contentScript", "页面脚本"),
    background_script: t("editor.tabs.backgroundScript", "后台脚本"),
    agent_instructions: t("editor.tabs.agentInstructions", "Agent 指令"),
    sites: t("editor.tabs.sites", "网站"),
  };
  const placeholders: Record<NimletFile, string> = {
    panel_html: t("editor.placeholder.panelHtml"),
    content_script: t("editor.placeholder.contentScript"),
    background_script: t("editor.placeholder.backgroundScript"),
    agent_instructions: t("editor.placeholder.agentInstructions"),
    sites: "shop.example.com\n*.example.org",
  };
  // Throws the error on after the toast, so that callers can tell failure from success and stay
  // open. The refresh runs either way and is awaited, so the callers go on only after it.
  const attempt = async (work: () => Promise<unknown>, done: string, failed: string) => {
    try {
      await work();
      toast.success(done);
    } catch (error) {
      toast.error(failureText(error, failed));
      throw error;
    } finally {
      await refreshNimlets();
    }
  };
  const save = async () => {
    setSaving(true);
    const saving = attempt(
      async () => {
        // One file after another, stopping at the first failure. If the second of three fails, the
        // first is stored already; once the refresh brings that text back, it drops out of the
        // changed files and the next save sends the other two. Each request also carries the
        // stored text as this dialog last read it.
        for (const file_type of changed)
          await apiService.call(NIMLET.UPDATE_FILE(id), {
            method: "PUT",
            body: { file_type, content: written[file_type]!, before: textOf(nimlet, file_type) },
          });
      },
      t("toast.saveSuccess", "保存成功"),
      t("toast.saveFailed", "保存失败"),
    );
    // Closes only on success. On failure the dialog stays with everything written, and nothing
    // more is said here because attempt has shown the toast.
    await saving.then(onClose, () => undefined);
    setSaving(false);
  };
  // Goes by the current status: an active Nimlet is withdrawn, any other is published. The promise
  // can fail, so the button catches it; the person has seen the toast by then.
  const publish = () =>
    status === "active"
      ? attempt(
          async () => setStatus((await apiService.call(NIMLET.DISABLE(id), { method: "POST" })).status),
          t("toast.disableSuccess", { name }),
          t("toast.disableFailed", "停用失败"),
        )
      : attempt(
          async () => setStatus((await apiService.call(NIMLET.ACTIVATE(id), { method: "POST" })).status),
          t("editor.published", "组织成员现在可以安装「{{name}}」", { name }),
          t("toast.activateFailed", "激活失败"),
        );
  return (
    <>
      <WritingDialog
        onClose={onClose}
        isWritten={changed.length > 0}
        question={t("confirm.unsavedChanges")}
        className="flex h-[min(640px,85vh)] max-w-3xl flex-col"
      >
        <DialogHeader>
          <DialogTitle>{name}</DialogTitle>
          <DialogDescription>
            {is_own
              ? t("editor.hint", "其他人安装后，你的修改需经他们查看才会生效。")
              : t("editor.readOnly", "由 {{name}} 创建，只能查看。", { name: nimlet.maker_name })}
          </DialogDescription>
        </DialogHeader>
        <Tabs defaultValue="panel_html" className="min-h-0 flex-1">
          <TabList aria-label={name}>
            {NIMLET_FILES.map((file) => (
              <Tab key={file} value={file}>
                {labels[file]}
              </Tab>
            ))}
          </TabList>
          {NIMLET_FILES.map((file) => {
            // Uses ?? so that a file emptied on purpose stays empty; with || the stored text would
            // spring back.
            const text = written[file] ?? textOf(nimlet, file);
            return (
              <TabPanel key={file} value={file} className="flex min-h-0 flex-col gap-1 pt-3">
                <Textarea
                  className="min-h-0 flex-1 resize-none font-mono text-sm"
                  aria-label={labels[file]}
                  value={text}
                  placeholder={placeholders[file]}
                  maxLength={LONGEST_NIMLET_FILE}
                  readOnly={!is_own}
                  spellCheck={false}
                  onChange={({ target }) => {
                    setWritten({ ...written, [file]: target.value });
                    // The older bases are spread last, so the first one wins. If an edit began on
                    // "A" and the stored text becomes "B", further typing keeps "A", and the
                    // difference stays visible. Putting the new value last would lose it at the
                    // next key.
                    setBases({ [file]: textOf(nimlet, file), ...bases });
                  }}
                />
                <NewerText
                  text={
                    changed.includes(file) && bases[file] !== textOf(nimlet, file)
                      ? textOf(nimlet, file)
                      : undefined
                  }
                />
                <p className="text-right text-sm text-faint">
                  {t("editor.charCount", { count: text.length })}
                </p>
              </TabPanel>
            );
          })}
        </Tabs>
        {is_own && (
          <DialogFooter>
            <Button variant="danger" className="mr-auto" onClick={() => setDeleting(true)}>
              {t("editor.delete", "删除")}
            </Button>
            <Button onClick={() => void publish().catch(() => undefined)}>
              {status === "active" ? t("editor.withdraw", "从组织撤回") : t("editor.publish", "发布到组织")}
            </Button>
            <Button
              variant="primary"
              loading={isSaving}
              disabled={changed.length === 0}
              onClick={() => void save()}
            >
              {t("action.saveAll", "保存全部")}
            </Button>
          </DialogFooter>
        )}
      </WritingDialog>
      <ConfirmDialog
        open={isDeleting}
        onOpenChange={setDeleting}
        title={t("editor.delete", "删除")}
        description={t("confirm.delete", { name })}
        variant="destructive"
        onConfirm={async () => {
          // A failed delete throws here, so the line that closes the editor isn't reached.
          await attempt(
            () => apiService.call(NIMLET.DELETE(id), { method: "DELETE" }),
            t("toast.deleteSuccess", { name }),
            t("toast.deleteFailed", "删除失败"),
          );
          onClose();
        }}
      />
    </>
  );
}
