/*
 * Shows a web page as a tab, with its toolbar, menus, search, questions and an optional side
 * panel. Whatever a person does becomes an action sent through the connection that useWebPage
 * holds, and the answer comes back as a new state, which both renders the pane and passes through
 * follow into the tab and icon stores. One-time events arrive in hear instead. Keys from the
 * picture, the pane and the window all meet in runKey, so a shortcut has one meaning wherever the
 * focus is.
 */
import {
  ArrowLeft,
  ArrowRight,
  Copy,
  ExternalLink,
  House,
  PanelRight,
  RotateCw,
  Search,
  TextSearch,
  X,
  ZoomIn,
  ZoomOut,
} from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { WebPageNotice, WebPageState } from "#protocol/host/browserView.ts";
import { norvane } from "#src/bridge/host.ts";
import { text } from "#src/bridge/values.ts";
import { openWebTab } from "#src/opening/webTabs.ts";
import { shownAddress } from "#src/services/shownAddress.ts";
import { closeContextTab } from "#src/shell/closeContextTab.ts";
import type { ContextTabItem, PaneContext } from "#src/shell/contextRegistry.ts";
import { tabScope, useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { isOnMac, matchesKeys } from "#src/ui/keys.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import { useSiteIconsStore } from "./useSiteIcons.ts";
import {
  changeBrowserPreferences,
  SEARCH_ENGINE_IDS,
  SEARCH_ENGINES,
  useBrowserPreferences,
} from "../browserPreferences.ts";
import { toggleWebPanel, useShownPagesStore, useWebPanelStore, webPanels } from "../webPanels.ts";
import { AddressField } from "./addressField.tsx";
import { FindBar } from "./findBar.tsx";
import { PageFailure } from "./pageFailure.tsx";
import { PageQuestion } from "./pageQuestion.tsx";
import { useSignInsMenu } from "./useSignInsMenu.tsx";
import { useWebPage } from "./useWebPage.ts";
import { WebPicture } from "./webPicture.tsx";

/**
 * Must stay in ascending order, as stepZoom takes the first larger or the last smaller factor.
 */
const ZOOMS = [0.5, 0.67, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

/**
 * Keys that mean the page also while the keyboard is beside it. On a Mac the window itself goes back and forth by two.
 */
const KEYS_OF_WINDOW = [
  "Mod+L",
  "Mod+F",
  "Mod+R",
  "F5",
  "Mod+=",
  "Mod+Shift++",
  "Mod+-",
  "Mod+0",
  ...(isOnMac() ? [] : ["Mod+[", "Mod+]"]),
];

type MenuNotice = Extract<WebPageNotice, { kind: "menu" }>;

interface WebPaneProps {
  tab: ContextTabItem;
  context: PaneContext;
}

/** A web page with what people know from their browser. */
export default function WebPane({ tab, context }: WebPaneProps) {
  const { t, i18n } = useTranslation("crawl");
  const { spaceId, tabScopeKey } = context;
  const boxRef = useRef<HTMLDivElement>(null);
  const canvasRef = useRef<HTMLCanvasElement>(null);
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  const addressRef = useRef<HTMLInputElement>(null);
  const [isFinding, setFinding] = useState(false);
  // The notice that opened the context menu; null keeps the menu shut.
  const [menu, setMenu] = useState<MenuNotice | null>(null);
  /** The point where somebody has pressed in the page, as the window counts it. */
  const [pressed, setPressed] = useState({ x: 0, y: 0 });
  // The entry goes into the "more" menu but the dialog to the root of the pane, so the dialog
  // doesn't depend on the menu that opened it staying open.
  const signIns = useSignInsMenu(spaceId);
  const { searchEngine, homepageUrl } = useBrowserPreferences();
  const session = text(tab.meta?.["session"]);

  // follow and hear are function declarations further down, which hoisting makes usable here. They
  // run after the render, when page and question are set.
  const { state, page } = useWebPage({
    viewId: tab.id,
    url: text(tab.meta?.["url"]) ?? "",
    title: tab.title ?? "",
    spaceId,
    session,
    boxRef,
    canvasRef,
    onState: follow,
    onNotice: hear,
  });
  const { url, title, zoom, error, question } = state;
  // one that another page has opened is on its way
  const isEmpty = url === "" && tab.meta?.["isBegun"] !== true;
  // Gives undefined while there is no connection, so callers that read an answer must allow for
  // none.
  const act = (...[action]: Parameters<NonNullable<typeof page.current>["act"]>) => page.current?.act(action);
  const focusPage = () => fieldRef.current?.focus({ preventScroll: true });
  // A page that has ended can't take a reload action; its connection is opened again instead.
  const reload = () => void (error?.kind === "ended" ? page.current?.open() : act({ kind: "reload" }));
  const openOutside = () => void norvane()?.openExternal?.(url);
  // Works from the page's own factor, which need not be in the list: from 1.05 a step leads to 1.1
  // or back to 1. At 3 upwards or 0.5 downwards nothing is found and nothing is sent.
  const stepZoom = (step: 1 | -1) => {
    const next = step > 0 ? ZOOMS.find((each) => each > zoom) : ZOOMS.findLast((each) => each < zoom);
    if (next) void act({ kind: "zoom", factor: next });
  };
  // The marked text is in the page and not in this document, so the page is asked for it. With
  // nothing marked the clipboard keeps what it had.
  const copy = async () => {
    const marked = (await act({ kind: "copy" }))?.text;
    if (marked) await navigator.clipboard.writeText(marked);
  };

  const openPanelId = useWebPanelStore(({ openId }) => openId);
  // An id that matches no panel leaves this undefined, and no side panel is drawn.
  const panel = webPanels().find(({ id }) => id === openPanelId);
  // Lists this tab among the shown pages only while it is visible. A new address runs the cleanup
  // first and then writes the new entry; setState merges, so entries of other tabs stay.
  useEffect(() => {
    if (!context.isVisible) return undefined;
    useShownPagesStore.setState({ [tab.id]: { url, spaceId } });
    return () => useShownPagesStore.setState({ [tab.id]: undefined });
  }, [context.isVisible, tab.id, url, spaceId]);

  // a tab that the person has just made waits for an address, also where it begins with their home page
  const isFresh = isEmpty || tab.title === "";
  // Runs when the pane becomes active or the tab becomes fresh, and not on each state of the page,
  // so the focus isn't pulled back to the address while somebody is elsewhere. mayTakeFocus has
  // the last word.
  useEffect(() => {
    if (context.isPaneActive && isFresh && mayTakeFocus()) addressRef.current?.focus();
  }, [context.isPaneActive, isFresh]);

  // Built on each render, so the actions see the current zoom and error. Keys that should also
  // work with the focus outside of the pane must be in KEYS_OF_WINDOW too; the Alt+Arrow pairs are
  // left out there.
  const KEYS: [string, () => void][] = [
    ["Mod+L", () => addressRef.current?.focus()],
    ["Mod+F", () => setFinding(true)],
    ["Mod+R", reload],
    ["F5", reload],
    ["Mod+[", () => void act({ kind: "back" })],
    ["Mod+]", () => void act({ kind: "forward" })],
    ["Alt+ArrowLeft", () => void act({ kind: "back" })],
    ["Alt+ArrowRight", () => void act({ kind: "forward" })],
    ["Mod+=", () => stepZoom(1)],
    ["Mod+Shift++", () => stepZoom(1)],
    ["Mod+-", () => stepZoom(-1)],
    ["Mod+0", () => void act({ kind: "zoom", factor: 1 })],
  ];
  // Runs the first entry that matches and tells whether there was one, so that the caller knows if
  // the key is used up.
  const runKey = (event: KeyboardEvent) => {
    const [, run] = KEYS.find(([keys]) => matchesKeys(event, keys)) ?? [];
    run?.();
    return run !== undefined;
  };

  // Lets the registered shortcuts reach the newest runKey without registering again on each
  // render.
  const runFromAnywhere = useEffectEvent(runKey);
  // Only an active pane registers its keys. What registerShortcuts returns serves as the cleanup,
  // which runs as soon as the pane is no longer active.
  useEffect(() => {
    if (!context.isPaneActive) return undefined;
    return registerShortcuts(
      KEYS_OF_WINDOW.map((keys) => ({
        id: `web.${keys}`,
        keys,
        // The event is needed to find the action, so a call without one does nothing.
        run: (event) => void (event && runFromAnywhere(event)),
      })),
    );
  }, [context.isPaneActive]);

  // The empty state and the page's dialogs lie over the measured box and leave its size alone. The
  // side panel stands beside the box, so opening it narrows the page and leads to a resize.
  return (
    <div
      role="presentation"
      className="flex min-h-0 flex-1 flex-col"
      onKeyDown={(event) => {
        // A key that something inside has already handled is left alone; otherwise one press could
        // act twice. The default is prevented only for keys that ran, so ordinary typing goes on.
        if (!event.defaultPrevented && runKey(event.nativeEvent)) event.preventDefault();
      }}
    >
      <div className="flex h-9 shrink-0 items-center gap-0.5 px-2">
        {/* whoever can't see the picture hears first that the page opens elsewhere, too */}
        <IconButton
          className="order-last"
          label={t("page.openOutside", "在我的浏览器中打开")}
          disabled={isEmpty}
          onClick={openOutside}
        >
          <ExternalLink size={16} />
        </IconButton>
        <IconButton
          label={t("page.back", "后退")}
          disabled={!state.canGoBack}
          onClick={() => void act({ kind: "back" })}
        >
          <ArrowLeft size={16} />
        </IconButton>
        <IconButton
          label={t("page.forward", "前进")}
          disabled={!state.canGoForward}
          onClick={() => void act({ kind: "forward" })}
        >
          <ArrowRight size={16} />
        </IconButton>
        {state.isLoading ? (
          <IconButton label={t("page.stop", "停止加载")} onClick={() => void act({ kind: "stop" })}>
            <X size={16} />
          </IconButton>
        ) : (
          <IconButton label={t("page.reload", "重新加载")} disabled={isEmpty} onClick={reload}>
            <RotateCw size={16} />
          </IconButton>
        )}
        <div className="mx-1 flex min-w-0 flex-1">
          <AddressField
            url={url}
            inputRef={addressRef}
            onGo={(address) => void act({ kind: "navigate", url: address })}
            onLeave={focusPage}
          />
        </div>
        {webPanels().map(({ id, icon: Icon, label }) => (
          <IconButton
            key={id}
            label={i18n.t(label)}
            pressed={id === openPanelId}
            onClick={() => toggleWebPanel(id)}
          >
            <Icon size={16} />
          </IconButton>
        ))}
        <MoreMenu
          label={t("page.more", "更多")}
          entries={[
            {
              label: t("find.placeholder", "在网页中查找"),
              icon: <Search />,
              shortcut: "Mod+F",
              disabled: isEmpty,
              onSelect: () => setFinding(true),
            },
            {
              label: t("page.zoomIn", "放大"),
              icon: <ZoomIn />,
              shortcut: "Mod+=",
              suffix: `${Math.round(zoom * 100)}%`,
              onSelect: () => stepZoom(1),
            },
            {
              label: t("page.zoomOut", "缩小"),
              icon: <ZoomOut />,
              shortcut: "Mod+-",
              onSelect: () => stepZoom(-1),
            },
            {
              label: t("addressBar.copy", "复制网址"),
              icon: <Copy />,
              disabled: isEmpty,
              onSelect: () => void copyText(url),
            },
            "separator",
            {
              label: t("page.makeHomepage", "新标签打开此页"),
              icon: <House />,
              disabled: isEmpty,
              checked: url !== "" && url === homepageUrl,
              // Works as a switch: on the page that is already the home page it clears the
              // address, and new tabs begin empty again.
              onSelect: () => changeBrowserPreferences({ homepageUrl: url === homepageUrl ? "" : url }),
            },
            {
              label: t("page.searchEngine", "搜索引擎"),
              icon: <TextSearch />,
              entries: SEARCH_ENGINE_IDS.map((engine) => ({
                label: SEARCH_ENGINES[engine].name,
                checked: engine === searchEngine,
                exclusive: true,
                onSelect: () => changeBrowserPreferences({ searchEngine: engine }),
              })),
            },
            !session && signIns.entry,
            {
              heading: (
                <span className="font-normal">{t("page.limits", "此处不支持下载、摄像头、定位和通知")}</span>
              ),
            },
          ]}
        />
      </div>
      <div className="flex min-h-0 flex-1 border-t border-line">
        <div ref={boxRef} className="relative min-h-0 min-w-0 flex-1 overflow-hidden">
          <WebPicture
            canvasRef={canvasRef}
            fieldRef={fieldRef}
            title={title || shownAddress(url)}
            cursor={state.cursor}
            onInput={(input) => page.current?.input(input)}
            onKey={runKey}
            onZoom={stepZoom}
            onCopy={() => void copy()}
          />
          {isEmpty && (
            <div className="absolute inset-0 flex bg-surface">
              <EmptyState
                className="m-auto"
                title={t("page.empty", "打开一个网页")}
                description={t("page.emptyHint", "在上方输入网址。登录状态会保留在这台电脑上。")}
              />
            </div>
          )}
          {error && <PageFailure error={error} onReload={reload} onOpenOutside={openOutside} />}
          {question && (
            <PageQuestion
              question={question}
              site={siteOf("url" in question ? question.url : url)}
              at={pressed}
              onAnswer={(answer) => {
                // The dialog or list that held the focus goes away with the answer, so the
                // keyboard is given back to the page.
                void act({ kind: "answer", ...answer });
                focusPage();
              }}
            />
          )}
          {isFinding && (
            <FindBar
              onFind={async (words, isBackwards) =>
                (await act({ kind: "find", text: words, isBackwards }))?.isFound === true
              }
              onClose={() => {
                // The search bar disappears along with its focus, so the page takes the keyboard
                // again.
                setFinding(false);
                focusPage();
              }}
            />
          )}
        </div>
        {panel && (
          <aside
            aria-label={i18n.t(panel.label)}
            className="flex w-[360px] max-w-1/2 shrink-0 flex-col border-l border-line"
          >
            <LateParts>
              <panel.Panel spaceId={spaceId} />
            </LateParts>
          </aside>
        )}
      </div>
      <ContextMenu open={menu !== null} anchorPosition={pressed} onClose={() => setMenu(null)}>
        <ContextMenuEntries
          entries={[
            menu?.link !== undefined && {
              label: t("page.openInTab", "在新标签中打开"),
              icon: <PanelRight />,
              // The new tab gets this tab's session, so the link opens with the same one. The
              // entry exists only when the notice has a link, which is why menu.link can't be
              // undefined here.
              onSelect: () => void openWebTab(tabScopeKey, menu.link!, { session }),
            },
            menu?.link !== undefined && {
              label: t("page.copyLink", "复制链接"),
              icon: <Copy />,
              onSelect: () => void copyText(menu.link!),
            },
            menu?.hasText && {
              label: t("page.copyText", "复制"),
              icon: <Copy />,
              shortcut: "Mod+C",
              onSelect: () => void copy(),
            },
            "separator",
            {
              label: t("page.back", "后退"),
              icon: <ArrowLeft />,
              disabled: !state.canGoBack,
              onSelect: () => void act({ kind: "back" }),
            },
            { label: t("page.reload", "重新加载"), icon: <RotateCw />, onSelect: reload },
            {
              label: t("page.openOutside", "在我的浏览器中打开"),
              icon: <ExternalLink />,
              onSelect: openOutside,
            },
          ]}
        />
      </ContextMenu>
      {signIns.dialog}
    </div>
  );

  // Takes the lower left corner of the field in WebPicture as the anchor for menus and lists of
  // choices, or the window's corner if there is no field.
  function notePlace() {
    const { left = 0, bottom = 0 } = fieldRef.current?.getBoundingClientRect() ?? {};
    setPressed({ x: left, y: bottom });
  }

  /** The tab comes back at the place where the person was. */
  function follow(next: WebPageState) {
    // This state tells that the page has to begin again in another environment. It is opened anew,
    // and the return keeps the state out of the icon and tab stores.
    if (next.error?.kind === "moved") {
      toast.info(t("toast.partitionRebuiltTitle", "已切换到新登录环境"), {
        description: t("toast.partitionRebuiltDesc"),
      });
      void page.current?.open();
      return;
    }
    // Compares with the question of the last render, so the place is noted only when a question
    // first appears. Later states that still carry it don't move an open list.
    if (next.question && !question) notePlace();
    // A state without an icon clears the old one, so a tab doesn't keep the sign of the site it
    // has left.
    useSiteIconsStore.setState({ [tab.id]: next.icon });
    const item = tabScope(tabScopeKey).items[tab.tabKey];
    // There is nothing to update once the tab has gone from its scope, and an empty address must
    // not overwrite the stored one.
    if (!item || !next.url) return;
    const shown = { url: next.url, title: next.title || shownAddress(next.url) };
    // States also arrive for changes in loading, zoom or cursor. Without this check each of them
    // would write the same address and title to the store again.
    if (item.meta?.["url"] === shown.url && item.title === shown.title) return;
    // The old meta is spread first, so entries such as the session survive while the address is
    // replaced. A page without a title is stored under its shown address, which also ends the
    // tab's fresh state.
    useSpaceContextTabsStore.getState().openResourceTab(tabScopeKey, {
      type: tab.type,
      id: tab.id,
      title: shown.title,
      meta: { ...item.meta, url: shown.url },
      silent: true,
    });
  }

  // For a page that another one opened, the new tab must take the id from the notice, because
  // useWebPage connects by the tab's id. The last branch receives the kinds not named before it
  // and offers to open the address outside.
  function hear(notice: WebPageNotice) {
    if (notice.kind === "menu") {
      notePlace();
      setMenu(notice);
    } else if (notice.kind === "opened")
      openWebTab(tabScopeKey, notice.url, { session, id: notice.newViewId });
    else if (notice.kind === "closed") void closeContextTab(tab.tabKey, { spaceId, tabScopeKey });
    else
      toast.info(t("page.noDownload", "此处不能下载文件"), {
        description: shownAddress(notice.url),
        action: {
          label: t("page.openOutside", "在我的浏览器中打开"),
          onClick: () => void norvane()?.openExternal?.(notice.url),
        },
      });
  }
}

/**
 * Gives the host, with a port if it isn't the default one. An address that can't be parsed, or
 * that has no host such as about:blank, comes back whole, so a question still names who asks.
 */
const siteOf = (url: string) => URL.parse(url)?.host || url;
