/*
 * Lets the person pick which foreign conversations to import. The query delivers folders for a
 * time range, the search words narrow what is listed, and one set of keys in SessionChoice records
 * what is ticked. From that set it derives the picked groups, which feed the footer summary and
 * the start button, and the workspaces the import would make, which feed the rows. Rows keep only
 * their own fold state and report ticks upwards through onChoose.
 */
import { ChevronDown, ChevronRight, Search } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ScannedExternalSession } from "#protocol/host/import.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { formatSessionRelativeTime } from "../sessionAge.ts";
import { useForeignConversations } from "./queries.ts";
import { externalSourceLabel } from "./sourceLabels.ts";
import { workspacesHere } from "./useImportJobStore.ts";
import {
  filterGroups,
  type ImportWorkdirGroup,
  matchExistingWorkspace,
  importSessionKey,
  newWorkspaces,
  workdirDisplayName,
} from "./workdirGroups.ts";

/**
 * The numbers are days, kept as strings for the segmented control; "all" becomes undefined for the
 * query, which then sets no start date.
 */
const RANGES = ["7", "30", "90", "all"] as const;
type ImportTimeRange = (typeof RANGES)[number];
/** How many conversations an unfolded folder shows; the rest comes at a press. */
const SHOWN_SESSIONS = 60;

interface SessionChoiceProps {
  organizationId: string;
  sources: readonly string[];
  onBack: () => void;
  /**
   * Receives the groups reduced to their ticked sessions; folders with none ticked are left out.
   */
  onStart: (groups: readonly ImportWorkdirGroup[]) => void;
}

/** The folders in which other programs worked, with what was said there. */
export function SessionChoice({ organizationId, sources, onBack, onStart }: SessionChoiceProps) {
  const { t } = useTranslation(["import", "common"]);
  const [range, setRange] = useState<ImportTimeRange>("all");
  const [words, setWords] = useState("");
  // Holds keys, not session objects, so ticks survive a new scan that delivers fresh objects.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  // Each range has its own query, so until a range has been read for the first time data is empty,
  // and with it the picked groups.
  const { data = [], isPending } = useForeignConversations(range === "all" ? undefined : Number(range));
  const groups = data.filter(({ source }) => sources.includes(source)).flatMap((source) => source.groups);
  const shown = filterGroups(groups, words);
  // Built from groups, not from shown, so a search does not drop ticks that it hides. The range
  // does count: a session ticked under "all" but too old for "7" is not imported while "7" is set,
  // yet its key remains and it counts again once the range is widened.
  const picked = groups.flatMap((group) => {
    const sessions = group.sessions.filter((session) => chosen.has(keyIn(group, session)));
    return sessions.length > 0 ? [{ ...group, sessions }] : [];
  });
  // Computed over the whole selection, so that a row can also name a workspace that exists only
  // because another folder is ticked.
  const made = newWorkspaces(picked, workspacesHere(organizationId));
  const choose = (
    group: ImportWorkdirGroup,
    sessions: readonly ScannedExternalSession[],
    isChosen: boolean,
  ) =>
    setChosen((before) => {
      // React compares state by identity, so the set is copied instead of changed in place. Adding
      // a key twice or deleting an absent one has no effect, which lets a half-ticked folder be
      // set as a whole.
      const next = new Set(before);
      for (const session of sessions)
        if (isChosen) next.add(keyIn(group, session));
        else next.delete(keyIn(group, session));
      return next;
    });
  // Counts the sessions that are listed and decides between list and empty state, while count
  // below covers what is ticked, even if the search hides it. The two can differ: 0 listed and 4
  // ticked still leaves the import button enabled.
  const everything = shown.flatMap(({ sessions }) => sessions).length;
  const count = picked.reduce((sum, { sessions }) => sum + sessions.length, 0);
  const labelOf = (value: ImportTimeRange) =>
    value === "all"
      ? t("common:notification.filterAll")
      : t("conversations.days", { count: Number(value), defaultValue: "{{count}} 天" });
  return (
    <>
      <div className="mx-auto flex w-full max-w-190 shrink-0 items-center gap-3 px-5 pb-3">
        <Input
          icon={<Search />}
          value={words}
          onChange={({ target }) => setWords(target.value)}
          placeholder={t("conversations.filter", "搜索目录或对话")}
          aria-label={t("conversations.filter", "搜索目录或对话")}
        />
        <SegmentedControl
          look="flat"
          aria-label={t("conversations.range", "时间范围")}
          value={range}
          onValueChange={setRange}
          options={RANGES.map((value) => ({ value, label: labelOf(value) }))}
          className="shrink-0"
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto w-full max-w-190 px-5 pb-5">
          {isPending && (
            <p className="flex items-center gap-2 py-3 text-muted">
              <Spinner /> {t("conversations.scanning", "正在扫描本地会话…")}
            </p>
          )}
          {!isPending && everything === 0 && (
            <EmptyState className="py-10" icon="search" title={t("conversations.noMatch", "无匹配对话")} />
          )}
          {everything > 0 && (
            <ul className="divide-y divide-line rounded-sheet border border-line">
              {shown.map((group) => (
                <ImportWorkdirGroupRow
                  key={group.key}
                  group={group}
                  organizationId={organizationId}
                  made={made}
                  withSource={sources.length > 1}
                  chosen={chosen}
                  onChoose={(sessions, isChosen) => choose(group, sessions, isChosen)}
                />
              ))}
            </ul>
          )}
        </div>
      </div>
      <footer className="border-t border-line">
        <div className="mx-auto flex w-full max-w-190 items-center gap-2 px-5 py-3">
          <ImportWorkspaceFooterSummary organizationId={organizationId} groups={picked} />
          <Button onClick={onBack}>{t("common:back")}</Button>
          <Button variant="primary" disabled={count === 0} onClick={() => onStart(picked)}>
            {t("conversations.steps.import", "导入")}
          </Button>
        </div>
      </footer>
    </>
  );
}

/**
 * The source is part of the key because ids from two programs are not guaranteed to differ.
 */
const keyIn = ({ source }: ImportWorkdirGroup, { sourceSessionId }: ScannedExternalSession) =>
  importSessionKey(source, sourceSessionId);

interface GroupRowProps {
  group: ImportWorkdirGroup;
  organizationId: string;
  /** The workspaces that the import of all that is chosen makes. */
  made: ReturnType<typeof newWorkspaces>;
  /**
   * True when several sources are offered, as the folder name alone would not tell which program a
   * row belongs to.
   */
  withSource: boolean;
  chosen: ReadonlySet<string>;
  onChoose: (sessions: readonly ScannedExternalSession[], isChosen: boolean) => void;
}

function ImportWorkdirGroupRow({ group, organizationId, made, withSource, chosen, onChoose }: GroupRowProps) {
  const { t } = useTranslation(["import", "chat"]);
  const [isOpen, setOpen] = useState(false);
  const [isWhole, setWhole] = useState(false);
  // The value is not used; the subscription renders the row again when spaces change, because
  // workspacesHere is a plain call that does not subscribe by itself.
  useSpaceStore((state) => state.spaces);
  const { cwd, sessions, source } = group;
  const isChosen = (session: ScannedExternalSession) => chosen.has(keyIn(group, session));
  // With 2 of 5 ticked the folder's checkbox is indeterminate and a press ticks all 5; with 5 of 5
  // a press clears them. This also covers sessions beyond the first 60 that are not displayed.
  const picked = sessions.filter(isChosen).length;
  const name = cwd ? workdirDisplayName(cwd) : t("conversations.orphans", "目录已不存在的零散会话");
  // Existing workspaces and those about to be made are searched together. A group without a cwd
  // has no target, since its sessions go to the default workspace.
  const target = cwd ? matchExistingWorkspace(cwd, [...workspacesHere(organizationId), ...made]) : undefined;
  // A made workspace counts as new only in the row of the very folder it is made for. Another
  // folder that lands in it is described as joining it by name.
  const isNew = !target || made.some(({ id, working_dir }) => id === target.id && working_dir === cwd);
  // The group must hold at least one session, as the first one supplies the time shown. A source
  // label that is switched off leaves false here, which is filtered out before joining.
  const about = [
    withSource && externalSourceLabel(source),
    t("conversations.sessions", { count: sessions.length, defaultValue: "{{count}} 条对话" }),
    formatSessionRelativeTime(Date.parse(sessions[0]!.updatedAt)),
    !cwd
      ? t("conversations.toDefault", "归入「默认工作空间」")
      : isNew
        ? t("conversations.toNew", "新建工作空间")
        : t("conversations.toExisting", "归入「{{name}}」", { name: target.name }),
  ];
  // A folder of 75 sessions first shows 60 and a link that names all 75. Pressing it makes the end
  // of the slice undefined, which returns the full list, and the link disappears.
  return (
    <li>
      <div className="flex items-center gap-3 px-4 py-2">
        <Checkbox
          aria-label={t("conversations.chooseFolder", "选择项目 {{name}}", { name })}
          checked={picked === 0 ? false : picked === sessions.length || "indeterminate"}
          onCheckedChange={() => onChoose(sessions, picked < sessions.length)}
        />
        <button
          type="button"
          aria-expanded={isOpen}
          title={cwd}
          onClick={() => setOpen(!isOpen)}
          className="min-w-0 flex-1 rounded-control text-left"
        >
          <span className="block truncate font-semibold">{name}</span>
          <span className="block truncate text-sm text-muted">{about.filter(Boolean).join(" · ")}</span>
        </button>
        <IconButton
          label={isOpen ? t("chat:approval.collapse") : t("chat:approval.expand")}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? <ChevronDown size={16} /> : <ChevronRight size={16} />}
        </IconButton>
      </div>
      {isOpen && (
        <ul className="pr-4 pb-2 pl-11">
          {sessions.slice(0, isWhole ? undefined : SHOWN_SESSIONS).map((session) => (
            <li key={session.sourceSessionId} className="flex min-h-7 items-center gap-3">
              <Checkbox
                className="min-w-0 flex-1"
                checked={isChosen(session)}
                onCheckedChange={(next) => onChoose([session], next)}
              >
                <span className="line-clamp-1 break-all">{session.title}</span>
              </Checkbox>
              <span className="shrink-0 text-xs text-faint tabular-nums">
                {[
                  session.subagent && t("conversations.subagent", "子 Agent"),
                  session.archived && t("conversations.archived", "已归档"),
                  formatSessionRelativeTime(Date.parse(session.updatedAt)),
                ]
                  .filter(Boolean)
                  .join(" · ")}
              </span>
            </li>
          ))}
          {!isWhole && sessions.length > SHOWN_SESSIONS && (
            <li>
              <Button variant="link" onClick={() => setWhole(true)}>
                {t("conversations.showAll", {
                  count: sessions.length,
                  defaultValue: "显示全部 {{count}} 条",
                })}
              </Button>
            </li>
          )}
        </ul>
      )}
    </li>
  );
}

/** Where the chosen conversations will be found. */
function ImportWorkspaceFooterSummary({
  organizationId,
  groups,
}: {
  organizationId: string;
  groups: readonly ImportWorkdirGroup[];
}) {
  const { t } = useTranslation("import");
  const spaces = workspacesHere(organizationId);
  // Uses the same inputs as the rows' made list, so the footer and the rows agree on what is new.
  const made = newWorkspaces(groups, spaces);
  // The assertion relies on each picked folder finding a match once the made workspaces are
  // included. Groups without a cwd share one falsy value and so count together as a single target.
  const targets = groups.map(({ cwd }) => cwd && matchExistingWorkspace(cwd, [...spaces, ...made])!.id);
  const total = new Set(targets).size;
  const created = made.length;
  // Two folders going to the same existing workspace, one to a new one and one group without a cwd
  // give 3 targets: 1 created, 2 merged.
  const merged = total - created;
  const counts = { total, created, merged };
  // A total of 0 must be tested first, because merged is then 0 too and the text would speak of 0
  // workspaces instead of asking for a selection.
  return (
    <p className="min-w-0 flex-1 text-sm text-muted">
      <span className="block">
        {total === 0
          ? t("conversations.noTargets", "勾选下方工作目录或对话后，将显示会归入几个工作空间")
          : merged === 0
            ? t(
                "conversations.targetsNew",
                "所选对话将归入 {{total}} 个工作空间（{{created}} 个新建）",
                counts,
              )
            : created === 0
              ? t(
                  "conversations.targetsKnown",
                  "所选对话将归入 {{total}} 个工作空间（{{merged}} 个合流）",
                  counts,
                )
              : t(
                  "conversations.targets",
                  "所选对话将归入 {{total}} 个工作空间（{{created}} 个新建，{{merged}} 个合流）",
                  counts,
                )}
      </span>
      {t(
        "conversations.noRights",
        "本次导入不授予 Agent 目录执行权限，开始干活时再单独确认信任。数字含所有已选平台，不只看当前列表。",
      )}
    </p>
  );
}
