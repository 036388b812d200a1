/*
 * Connects a Feishu account and then lets somebody pick the documents and tables to import. A
 * query per organization decides between set-up, sign-in and the picker; the picker keeps its
 * selection in a browse store of its own. From there the choice goes straight to the import job,
 * to a confirmation, or through a relation scan during which the dialog is hidden. Scan and import
 * are tracked in separate job stores, so the scan asks its task again after each wait what is
 * still wanted.
 */
import { useQuery } from "@tanstack/react-query";
import { Search } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import {
  FEISHU,
  FEISHU_EVENT,
  type FeishuDocumentChoice,
  type FeishuRelationPreview,
  type FeishuTableChoice,
} from "#protocol/api/feishu.ts";
import { messageOf } from "#src/bridge/values.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { delay } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { FolderTarget } from "../place.ts";
import { feishuApi } from "./feishuApi.ts";
import { createFeishuBrowse, DRIVE_ROOT, findLoaded } from "./feishuBrowse.ts";
import { FeishuSetUp, FeishuSignIn } from "./feishuConnection.tsx";
import { choicesOf, tableKey } from "./feishuNodes.ts";
import { type BrowsePlace, FeishuBrowseTree, TreeNode } from "./feishuTree.tsx";
import { useFeishuImportJobStore } from "./useFeishuImportJobStore.ts";
import { useRelationScanJobStore } from "./useRelationScanJobStore.ts";

const log = createLogger("FeishuImportDialog");
/** How long a failure stays: as long as it takes to read why a scan has failed. */
const FAILURE_STAYS_MS = 1_600;

interface FeishuImportDialogProps {
  target: FolderTarget;
  open: boolean;
  onClose: () => void;
}

/** The dialog from the first connection to the choice of what comes over; the import itself goes on without it. */
export default function FeishuImportDialog({ target, open, onClose }: FeishuImportDialogProps) {
  const { t } = useTranslation(["context", "common"]);
  const { organizationId } = target;
  // Hiding is local and leaves `open` true, so the parent doesn't take a running scan for a closed
  // dialog and the query stays enabled.
  const [isHidden, setHidden] = useState(false);
  const [isSettingUp, setSettingUp] = useState(false);
  const {
    data: state,
    error,
    refetch,
  } = useQuery({
    queryKey: ["feishu", organizationId],
    // Nothing is requested until the dialog is first opened.
    queryFn: () => apiService.call(FEISHU.STATE(organizationId)),
    enabled: open,
  });
  // What `on` returns serves as the effect's cleanup. The event only triggers a new request; the
  // server's answer decides what is drawn.
  useEffect(() => getGateway().on(FEISHU_EVENT.SIGNED_IN, () => void refetch()), [refetch]);

  const draw = () => {
    // The error comes before the missing state: a first request that failed has no data either,
    // and would otherwise show the spinner for good.
    if (error) return <p role="alert">{failureText(error, t("feishu.signInFailed"))}</p>;
    if (!state) return <Spinner late />;
    // Set-up shows when no app is known, and also on request from the sign-in step, where an app
    // already exists.
    if (!state.app || isSettingUp)
      return (
        <FeishuSetUp
          organizationId={organizationId}
          state={state}
          onChanged={() => {
            // Both steps are needed: the flag leaves set-up, and the new request brings the state
            // that set-up has just changed.
            setSettingUp(false);
            void refetch();
          }}
        />
      );
    if (!state.is_signed_in)
      return <FeishuSignIn organizationId={organizationId} onSetUp={() => setSettingUp(true)} />;
    // With an app, a sign-in and no set-up under way, `isConnected` holds and the picker is drawn
    // in place of this.
    return null;
  };
  // `error` plays no part here: a refetch that fails keeps the earlier data, so the picker stays
  // mounted and its selection isn't lost.
  const isConnected = state?.app && state.is_signed_in && !isSettingUp;
  return (
    <Dialog open={open && !isHidden} onOpenChange={(next) => !next && onClose()}>
      {/* what was chosen outlives the time in which it is hidden */}
      {isConnected ? (
        <Choice
          target={target}
          isOpen={open}
          onHide={setHidden}
          onClose={onClose}
          onSignedOut={() => void refetch()}
        />
      ) : (
        <DialogContent closeLabel={t("common:close", "关闭")} className="flex max-w-[560px] flex-col">
          <DialogHeader>
            <DialogTitle>{t("feishu.connectTitle", "连接飞书")}</DialogTitle>
          </DialogHeader>
          {draw()}
        </DialogContent>
      )}
    </Dialog>
  );
}

interface ChoiceProps {
  target: FolderTarget;
  /**
   * The parent's wish, which stays true while a scan hides the dialog.
   */
  isOpen: boolean;
  onHide: (isHidden: boolean) => void;
  onClose: () => void;
  onSignedOut: () => void;
}

/**
 * What the second step shows. The documents travel beside the preview because a scan concerns
 * tables alone.
 */
interface Confirmation {
  preview: FeishuRelationPreview;
  documents: FeishuDocumentChoice[];
}

/**
 * The picker and, as soon as `confirmation` is set, its second step. Going back clears only the
 * confirmation, so the selection is still there.
 */
function Choice({ target, isOpen, onHide, onClose, onSignedOut }: ChoiceProps) {
  const { t } = useTranslation(["context", "common"]);
  const { organizationId } = target;
  // The initializer runs once per mount, so the store and its selection survive each render.
  // Organization and fallback names are those of the first render.
  const [browse] = useState(() =>
    createFeishuBrowse(organizationId, feishuApi, {
      noDrive: t("feishu.noDrive", "无法获取云盘根目录"),
      names: {
        bitable: t("feishu.untitledBitable", "未命名多维表格"),
        docx: t("feishu.untitledDocument", "未命名文档"),
        folder: t("feishu.untitledFolder", "未命名文件夹"),
        wiki_space: t("feishu.untitledWiki", "未命名知识库"),
        wiki_node: t("feishu.untitledPage", "未命名页面"),
      },
    }),
  );
  const state = useStore(browse.store);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set([DRIVE_ROOT]));
  const [words, setWords] = useState("");
  const [withScan, setWithScan] = useState(true);
  const [withFiles, setWithFiles] = useState(true);
  const [isBusy, setBusy] = useState(false);
  const [confirmation, setConfirmation] = useState<Confirmation | null>(null);
  const [error, setError] = useState("");
  // somebody may close the window's dialog while a scan holds it
  const isThere = useRef(isOpen);
  // `scan` goes on across several awaits with the props of the render that started it; the ref
  // lets it read the present value instead.
  useEffect(() => {
    isThere.current = isOpen;
  }, [isOpen]);
  // The drive root starts out expanded without having passed through `toggle`, so its content has
  // to be requested here.
  useEffect(() => void browse.load({ id: DRIVE_ROOT }), [browse]);

  // Feishu may have ended the sign-in meanwhile
  const refresh = useEffectEvent(onSignedOut);
  // The parent hands over a new callback at each render. As a dependency it would run this effect,
  // and so refetch, again and again while an error stands; the effect event reads the latest one
  // without that.
  useEffect(() => {
    if (state.error) refresh();
  }, [state.error]);

  const chosen = choicesOf(state.selection, state.names);
  const count = chosen.tables.length + chosen.documents.length;
  const problem = error || state.error;

  const toggle = (node: BrowsePlace) => {
    // Works on a copy, since React skips an update that gets the same set. `delete` answers true
    // if the node was open, which makes this a collapse; otherwise the old error goes, the node
    // opens and its content is requested.
    const next = new Set(expanded);
    if (next.delete(node.id)) return setExpanded(next);
    browse.clearError();
    setExpanded(next.add(node.id));
    void browse.load(node);
  };

  // Both routes to an import end here. `withFiles` is read only now, so the attachments box still
  // counts when it is changed in the confirmation step.
  function begin(tables: FeishuTableChoice[], documents: FeishuDocumentChoice[]) {
    const { spaceId, collectionId } = target;
    const job = { organizationId, spaceId, collectionId, tables, documents, includeAttachments: withFiles };
    useFeishuImportJobStore.getState().startJob(job);
    onClose();
  }

  // Two documents and no table start the import at once. Three tables without a scan go to the
  // confirmation with no relations; with a scan, they get there by way of `scan`.
  async function proceed() {
    const { tables, documents } = chosen;
    if (tables.length === 0) {
      if (documents.length > 0) begin([], documents);
      return;
    }
    if (!withScan) return setConfirmation({ preview: { tables, relations: [] }, documents });
    // Busy locks the tree and the buttons until `scan` returns, including the time for which a
    // failure stays visible.
    setBusy(true);
    setError("");
    await scan(tables, documents);
    setBusy(false);
  }

  /** Goes on without the dialog, which comes back with what was found. */
  async function scan(tables: FeishuTableChoice[], documents: FeishuDocumentChoice[]) {
    const scans = useRelationScanJobStore.getState();
    // Items carry the same `tableKey` that the filters below compare, so a table skipped in the
    // task can be found again among the tables asked for and in the preview.
    const taskId = scans.startTask({
      source: "feishu",
      title: t("home.assetBrowser.relationScanTitleFeishu", "飞书 · 关联扫描"),
      items: tables.map((table) => ({ key: tableKey(table), name: table.name || table.table_id })),
    });
    log.info("feishu relation scan started", { tables: tables.length, taskId });
    onHide(true);
    // Whether the task holds the dialog is asked before the task is dismissed. The dialog comes
    // back only if it does and the parent still wants it open.
    const end = () => {
      const isHeld = scans.isHoldingDialog(taskId);
      scans.dismissTask(taskId);
      if (isHeld && isThere.current) onHide(false);
    };
    // who cancels at once asks for nothing
    await delay(0);
    if (scans.getActiveItemKeys(taskId).length === 0) return end();
    scans.markTaskRunning(taskId);
    try {
      // Tables skipped before the request are left out of it: with three chosen and one skipped by
      // now, two are asked for.
      const active = new Set(scans.getActiveItemKeys(taskId));
      const asked = tables.filter((table) => active.has(tableKey(table)));
      const preview = await feishuApi.scanFeishuRelations(organizationId, asked);
      const { ok, excludedKeys, shouldResume } = scans.completeTask(taskId);
      // A completion that the store doesn't accept drops the preview: the dialog returns to the
      // picker with its selection.
      if (!ok) return onHide(false);
      // Tables may also be skipped while the request runs. Both lists of exclusions are joined,
      // and the set absorbs keys that appear in both.
      const excluded = new Set([...excludedKeys, ...scans.getExcludedKeys(taskId)]);
      const left = withoutTables(preview, excluded);
      log.info("feishu relation scan completed", { taskId, tables: left.tables.length, shouldResume });
      // Three outcomes: no table left gives a notice, a task that should resume gives the
      // confirmation, and otherwise the result is dropped. Documents chosen along with the tables
      // are imported only by way of the confirmation.
      if (left.tables.length === 0) toast.info(t("home.assetBrowser.relationScanAllSkipped", "已跳过全部表"));
      else if (shouldResume) setConfirmation({ preview: left, documents });
      end();
    } catch (failure) {
      log.warn("preview failed", failure);
      // If the store doesn't accept the failure, no message is shown and the picker simply
      // returns.
      if (!scans.failTask(taskId, messageOf(failure)).ok) return onHide(false);
      toast.error(messageOf(failure), {
        title: t("home.assetBrowser.feishuRelationScanFailed", "关联扫描失败"),
      });
      // `end` dismisses the task, so it has to wait until the expanded task has been visible for a
      // while. It checks afresh whether the dialog is still wanted.
      scans.expandTask(taskId);
      await delay(FAILURE_STAYS_MS);
      end();
    }
  }

  async function signOut() {
    // A failure is shown rather than thrown, and the state is requested in both cases: if the
    // sign-out didn't happen, the server still reports a sign-in and the picker stays with the
    // message.
    await apiService.call(FEISHU.SIGN_OUT(organizationId), { method: "DELETE" }).catch((failure: unknown) => {
      setError(messageOf(failure));
    });
    onSignedOut();
  }

  // The search list and the tree get the same props, so expansion and selection carry over when
  // somebody types or clears the search.
  const tree = { browse, state, expanded, onToggle: toggle, isBusy };
  return (
    <DialogContent closeLabel={t("common:close", "关闭")} className="flex max-w-[640px] flex-col">
      <DialogHeader>
        <DialogTitle>
          {confirmation ? t("feishu.confirmTitle", "确认导入") : t("feishu.title", "从飞书导入")}
        </DialogTitle>
        <DialogDescription>
          {confirmation
            ? t("feishu.confirmHint", "表格之间的关联会一并导入。")
            : t("feishu.hint", "选择要导入的文档和数据表。飞书中的内容不会改变。")}
        </DialogDescription>
      </DialogHeader>
      {confirmation ? (
        <Relations preview={confirmation.preview} documents={confirmation.documents} names={state.names} />
      ) : (
        <>
          <Input
            type="search"
            icon={<Search size={14} />}
            value={words}
            placeholder={t("feishu.search", "在已打开的文件夹中查找")}
            aria-label={t("feishu.search", "在已打开的文件夹中查找")}
            onChange={({ target: { value } }) => setWords(value)}
          />
          <DialogScrollBody className="h-80 flex-none">
            {words.trim() ? <Found {...tree} words={words} /> : <FeishuBrowseTree {...tree} />}
          </DialogScrollBody>
        </>
      )}
      {problem && (
        <p role="alert" className="text-danger">
          {problem}
        </p>
      )}
      {chosen.tables.length > 0 && (
        <div className="flex flex-wrap gap-x-6 gap-y-2">
          {!confirmation && (
            <Checkbox checked={withScan} onCheckedChange={setWithScan}>
              {t("feishu.scan", "查找表格之间的关联")}
            </Checkbox>
          )}
          <Checkbox checked={withFiles} onCheckedChange={setWithFiles}>
            {t("feishu.withAttachments", "包含附件")}
          </Checkbox>
        </div>
      )}
      <DialogFooter>
        {confirmation ? (
          <>
            <Button onClick={() => setConfirmation(null)}>{t("feishu.back", "返回")}</Button>
            <Button
              variant="primary"
              onClick={() => begin(confirmation.preview.tables, confirmation.documents)}
            >
              {t("feishu.import", "导入")}
            </Button>
          </>
        ) : (
          <>
            <Button
              variant="ghost"
              className="mr-auto -ml-3"
              disabled={isBusy}
              onClick={() => void signOut()}
            >
              {t("feishu.signOut", "断开连接")}
            </Button>
            <Button variant="primary" loading={isBusy} disabled={count === 0} onClick={() => void proceed()}>
              {count > 0
                ? t("feishu.importCount", { count, defaultValue: "导入 {{count}} 项" })
                : t("feishu.import", "导入")}
            </Button>
          </>
        )}
      </DialogFooter>
    </DialogContent>
  );
}

type FoundProps = Parameters<typeof FeishuBrowseTree>[0] & { words: string };

/** What a search has found, as one list, wherever it lies. */
function Found({ words, ...tree }: FoundProps) {
  const { t } = useTranslation("context");
  // The search is given only the state already loaded. Hits are drawn at depth 0 and can be opened
  // like any other node.
  const found = findLoaded(tree.state, words);
  if (found.length === 0)
    return <p className="p-3 text-muted">{t("feishu.nothingFound", "已打开的文件夹中没有匹配的内容")}</p>;
  return (
    <ul>
      {found.map((node) => (
        <TreeNode key={node.id} {...tree} node={node} depth={0} />
      ))}
    </ul>
  );
}

interface RelationsProps extends Confirmation {
  names: Readonly<Record<string, string | undefined>>;
}

function Relations({ preview: { tables, relations }, documents, names }: RelationsProps) {
  const { t } = useTranslation("context");
  // Prefers the name in the preview, then one met while browsing, then the bare id. The second
  // covers a target that wasn't chosen and so is missing from `tables`.
  const nameOf = (app_token: string, table_id: string) => {
    const key = tableKey({ app_token, table_id });
    return tables.find((table) => tableKey(table) === key)?.name || names[key] || table_id;
  };
  return (
    <DialogScrollBody className="flex max-h-80 flex-col gap-3">
      <ul className="flex flex-col gap-2">
        {tables.map((table) => {
          // A relation belongs to the table it starts from. Comparing whole keys keeps equal table
          // ids of two apps apart.
          const own = relations.filter((one) => tableKey(one) === tableKey(table));
          return (
            <li key={tableKey(table)}>
              <div className="font-semibold">{table.name || table.table_id}</div>
              {own.map(({ field_name, app_token, target_table_id, is_chosen }) => (
                <div key={field_name} className="pl-3 text-sm text-muted">
                  {`${field_name} → ${nameOf(app_token, target_table_id)}`}
                  {!is_chosen && (
                    <span className="ml-2 text-warning">
                      {t("feishu.targetMissing", "未选择该表，此关联不会导入")}
                    </span>
                  )}
                </div>
              ))}
            </li>
          );
        })}
        {documents.map(({ doc_token, name }) => (
          <li key={doc_token}>{name || doc_token}</li>
        ))}
      </ul>
    </DialogScrollBody>
  );
}

/** What was found without the tables that somebody skipped while it was looked through, and without what led there. */
function withoutTables(
  { tables, relations }: FeishuRelationPreview,
  excluded: ReadonlySet<string>,
): FeishuRelationPreview {
  // With a relation from A to B, skipping A removes the relation along with its table. Skipping B
  // keeps it under A with `is_chosen` false, so the confirmation can warn that it won't be
  // imported.
  const left = tables.filter((table) => !excluded.has(tableKey(table)));
  return {
    tables: left,
    relations: relations
      .filter((one) => !excluded.has(tableKey(one)))
      .map((one) => {
        // A relation names a single app, so its target is looked up under the same app token as
        // its source.
        const target = tableKey({ app_token: one.app_token, table_id: one.target_table_id });
        return { ...one, is_chosen: one.is_chosen && !excluded.has(target) };
      }),
  };
}
