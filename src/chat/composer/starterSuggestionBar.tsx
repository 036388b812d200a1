/*
 * Offers up to four ideas below a composer and writes the pressed one into it. The ideas about the
 * active tab come first, then those for an empty folder or for one with files, and the list is cut
 * at its end. They are translated with the tab's title before they are shown, so the same strings
 * serve as labels, as inserted text and for recognising an idea that still stands untouched in the
 * composer.
 */
import {
  Bug,
  ChartColumn,
  FileText,
  FolderCode,
  FolderOpen,
  Globe,
  ListChecks,
  type LucideIcon,
  Presentation,
  ReceiptText,
  SpellCheck,
  Table2,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { moveNewTaskToFolder } from "#src/chat/sessions/newTask.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { useTabScope } from "#src/shell/useSpaceContextTabsStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { useWorkspaceRootHealth } from "#src/spaces/workingDirHealth.ts";
import { writeAsTyped, writeBehind } from "./focusComposer.ts";

interface Idea {
  icon: LucideIcon;
  title: TextKey;
  /** What the idea puts into the composer, for the person to complete. */
  prompt: TextKey;
}

/**
 * Order matters, as the cut takes from the end: with two ideas about a document, 2 + 3 makes five,
 * and the one about tests drops out.
 */
const FOR_FILES: readonly Idea[] = [
  {
    icon: ReceiptText,
    title: "chat:input.starterSuggestions.receipts.title",
    prompt: "chat:input.starterSuggestions.receipts.prompt",
  },
  {
    icon: FileText,
    title: "chat:input.starterSuggestions.notes.title",
    prompt: "chat:input.starterSuggestions.notes.prompt",
  },
  {
    icon: Bug,
    title: "chat:input.starterSuggestions.test.title",
    prompt: "chat:input.starterSuggestions.test.prompt",
  },
];

/**
 * Two at most join two about a tab, so none of these is cut at present.
 */
const FOR_EMPTY_FOLDER: readonly Idea[] = [
  {
    icon: ListChecks,
    title: "chat:input.starterSuggestions.plan.title",
    prompt: "chat:input.starterSuggestions.plan.prompt",
  },
  {
    icon: Globe,
    title: "chat:input.starterSuggestions.page.title",
    prompt: "chat:input.starterSuggestions.page.prompt",
  },
];

/**
 * Shared by several tab types; its texts take the tab's title as `name`.
 */
const SUMMARY: Idea = {
  icon: FileText,
  title: "chat:input.starterSuggestions.file.title",
  prompt: "chat:input.starterSuggestions.file.prompt",
};

const FOR_CODE: Idea = {
  icon: FolderCode,
  title: "chat:input.starterSuggestions.explain.title",
  prompt: "chat:input.starterSuggestions.explain.prompt",
};

/** Ideas by the type of the tab in sight. Its name stands in their texts. */
const ABOUT_TAB: Readonly<Record<string, readonly Idea[]>> = {
  file: [SUMMARY],
  kivdoc: [
    SUMMARY,
    {
      icon: SpellCheck,
      title: "chat:input.starterSuggestions.proofread.title",
      prompt: "chat:input.starterSuggestions.proofread.prompt",
    },
  ],
  kivdata: [
    {
      icon: Table2,
      title: "chat:input.starterSuggestions.standsOut.title",
      prompt: "chat:input.starterSuggestions.standsOut.prompt",
    },
    {
      icon: ChartColumn,
      title: "chat:input.starterSuggestions.chart.title",
      prompt: "chat:input.starterSuggestions.chart.prompt",
    },
  ],
  kivslide: [
    SUMMARY,
    {
      icon: Presentation,
      title: "chat:input.starterSuggestions.speakerNotes.title",
      prompt: "chat:input.starterSuggestions.speakerNotes.prompt",
    },
  ],
  kivweb: [
    SUMMARY,
    {
      icon: Table2,
      title: "chat:input.starterSuggestions.facts.title",
      prompt: "chat:input.starterSuggestions.facts.prompt",
    },
  ],
  kivcode: [FOR_CODE],
  kivfolder: [FOR_CODE],
};

/**
 * Doesn't count the row for opening a folder, which comes on top in an empty one.
 */
const MOST_SHOWN = 4;

/** Suggests below the composer of a new task what an agent could do first. */
export function StarterSuggestionBar({ scopeKey, spaceId }: { scopeKey: string; spaceId: string }) {
  const { t } = useTranslation("chat");
  const space = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId));
  // While the space isn't in the store, its id alone stands in for it, since the hook has to be
  // called on every render.
  const { isEmpty } = useWorkspaceRootHealth(space ?? { id: spaceId });
  const { activeKey, items } = useTabScope(scopeKey);
  const tab = activeKey === null ? undefined : items[activeKey];
  const name = tab?.title;
  // A tab without a title gets no ideas of its own, because their texts would lack the name. Types
  // that aren't in the table get none either.
  const aboutTab = (name && ABOUT_TAB[tab.type]) || [];
  const ideas = [...aboutTab, ...(isEmpty ? FOR_EMPTY_FOLDER : FOR_FILES)]
    .slice(0, MOST_SHOWN)
    .map(({ icon, title, prompt }) => ({ icon, title: t(title, { name }), prompt: t(prompt, { name }) }));

  // Reads the composer at the moment of the press, as the component doesn't subscribe to its text.
  // The comparison needs the exact prompt as offered now, with the tab's name filled in: one added
  // character makes the text the person's own.
  const take = (prompt: string) => {
    const { text } = composerContent(scopeKey);
    // another idea takes the place of one that nobody has touched; words of the person's own stay
    const isOwn = text.trim() && !ideas.some((idea) => idea.prompt === text);
    // Own words are kept and the prompt goes behind them. Otherwise writeAsTyped is tried first,
    // and the text is set directly only when that returns false.
    if (isOwn) writeBehind(scopeKey, prompt);
    else if (!writeAsTyped(scopeKey, prompt)) changeComposer(scopeKey, { text: prompt });
  };
  // Titles are the React keys, so two ideas on show must not translate to the same title.
  return (
    <ul aria-label={t("input.starterSuggestions.ariaLabel", "快速开始建议")} className="flex flex-col">
      {isEmpty && (
        <IdeaRow
          icon={FolderOpen}
          title={t("newTask.openFolder", "打开文件夹…")}
          onClick={() => void moveNewTaskToFolder(spaceId)}
        />
      )}
      {ideas.map(({ icon, title, prompt }) => (
        <IdeaRow key={title} icon={icon} title={title} onClick={() => take(prompt)} />
      ))}
    </ul>
  );
}

/**
 * The icon is renamed with a capital because JSX takes a lower-case name for an HTML element.
 */
function IdeaRow({ icon: Icon, title, onClick }: { icon: LucideIcon; title: string; onClick: () => void }) {
  return (
    <li>
      <button
        type="button"
        onClick={onClick}
        className="flex h-8 w-full items-center gap-2 rounded-control px-3 text-left text-muted hover:bg-hover hover:text-foreground"
      >
        <Icon size={16} aria-hidden className="shrink-0" />
        <span className="truncate">{title}</span>
      </button>
    </li>
  );
}
