import { setTimeout as sleep } from "node:timers/promises";
import type { Devtools } from "#machine/devtools.ts";
import type {
  WebPageAction,
  WebPageAnswer,
  WebPageInput,
  WebPageQuestion,
  WebPageSize,
  WebPageState,
} from "#protocol/host/browserView.ts";
import type { NimletCall } from "#protocol/nimlets/calls.ts";
import { HELPER, HELPER_WORLD, MARKED_TEXT, TELL, type Told } from "./helper.ts";
import { loadIcon } from "./icon.ts";
import { toBrowserInput } from "./input.ts";
import { createPageScripts, type PageScript } from "./pageScripts.ts";
import { readPageText } from "./pageText.ts";
import { identityOf } from "./program.ts";
import type { ReadPage } from "./readPage.ts";

export interface WebPageOptions {
  devtools: Devtools;
  targetId: string;
  userAgent: string;
  /** The pages' own, as "zh-CN". */
  language: string;
  size: WebPageSize;
  isDark: boolean;
  onState(state: WebPageState): void;
  /** Somebody wants the menu that browsers have for what lies under the mouse. */
  onMenu(menu: { link?: string; hasText: boolean }): void;
  onFrame(image: Uint8Array, isSharp: boolean): void;
  /** Settles when whoever looks has room for the next picture. */
  hasRoom(): Promise<void>;
  /** Whose events `hear` wants: the page's, and those of frames from other sites, which are attached by themselves. */
  onSession(sessionId: string, hear: Hear): void;
  /** The scripts of others that may work here now; null while nobody can say. */
  scripts(): Promise<readonly PageScript[] | null>;
  onScriptCall(scriptId: string, call: NimletCall | null): void;
}

type Hear = (method: string, params: Record<string, unknown>) => void;

/** The events by which a page is followed; whoever hears them hands them to the page of that session. */
export const PAGE_EVENTS = [
  "Page.screencastFrame",
  "Page.frameNavigated",
  "Page.navigatedWithinDocument",
  "Page.frameStartedLoading",
  "Page.frameStoppedLoading",
  "Page.javascriptDialogOpening",
  "Page.javascriptDialogClosed",
  "Page.fileChooserOpened",
  "Runtime.bindingCalled",
  "Inspector.targetCrashed",
  "Target.attachedToTarget",
];

/** Pictures of a page that moves are small and quick; once it rests, it is drawn as sharp as the screen. */
const MOVING = { format: "jpeg", quality: 75, everyNthFrame: 1 };
const REST_MS = 150;
/** How long to wait, as several things happen to a page at once. */
const SETTLE_MS = 30;
const PATIENCE_MS = 1_000;

const NEW_PAGE: WebPageState = {
  url: "",
  title: "",
  isLoading: false,
  canGoBack: false,
  canGoForward: false,
  zoom: 1,
  cursor: "default",
};

/** One page of the browser, with what a person sees of it and does to it. */
export async function createWebPage(options: WebPageOptions) {
  const { devtools, targetId, onState, onFrame, hasRoom } = options;
  const { sessionId } = (await devtools.ask("Target.attachToTarget", { targetId, flatten: true })) as {
    sessionId: string;
  };
  const ask = (method: string, params?: object, session = sessionId) => devtools.ask(method, params, session);
  /** Tells the page something that may fail because it has just gone or changed. */
  const tell = (method: string, params?: object, session?: string) =>
    ask(method, params, session).catch(() => undefined);

  let state = NEW_PAGE;
  let { size } = options;
  let isShown = false;
  let lastPicture = "";
  let resting: NodeJS.Timeout | undefined;
  /** A picture that is taken ends with the size that the page had before. */
  let measuring: Promise<unknown> = Promise.resolve();
  let refreshing: NodeJS.Timeout | undefined;
  /** Whether the person goes elsewhere: a page that asks again and again can't keep them. */
  let isLeaving = false;
  /** Where a page waits for a choice, or a field for its files. */
  let asking: { session: string; contextId?: number; nodeId?: number } | undefined;

  const scripts = createPageScripts({
    ask: (method, params) => ask(method, params),
    frameId: targetId,
    onCall: options.onScriptCall,
  });

  follow(sessionId);
  await Promise.all([
    ask("Page.enable"),
    ask("Runtime.enable"),
    ask("Emulation.setUserAgentOverride", identityOf(options.userAgent, options.language)),
    ask("Emulation.setFocusEmulationEnabled", { enabled: true }),
    ask("Emulation.setEmulatedMedia", {
      features: [{ name: "prefers-color-scheme", value: options.isDark ? "dark" : "light" }],
    }),
    ask("Page.setInterceptFileChooserDialog", { enabled: true }),
    resize(size),
    addHelper(sessionId),
  ]);
  refresh();

  return {
    targetId,
    state: () => state,
    act,
    refresh,
    tellScript: scripts.tell,

    /** Other scripts may work here from now on. What was taken back leaves with the page, which loads anew. */
    async renewScripts() {
      const wanted = await options.scripts();
      // what somebody has typed there must not go for want of a connection
      if (!wanted) return;
      if (scripts.hasOthers(wanted)) await act({ kind: "reload" });
      else await scripts.run(state.url, wanted);
    },

    /** The picture begins, or begins anew for who has just come. */
    async show() {
      isShown = true;
      lastPicture = "";
      await tell("Page.stopScreencast");
      await tell("Page.startScreencast", MOVING);
    },
    hide() {
      isShown = false;
      clearTimeout(resting);
      void tell("Page.stopScreencast");
    },

    /** What stands in the page, as the person sees it. */
    async read(): Promise<ReadPage | undefined> {
      const { result } = (await ask("Runtime.evaluate", {
        expression: `({ url: location.href, ...(${readPageText})() })`,
        returnByValue: true,
        timeout: PATIENCE_MS,
      })) as { result: { value?: ReadPage } };
      return result.value;
    },

    input(input: WebPageInput) {
      const [method, params] = toBrowserInput(input);
      // a press that opens a question has its answer only after that
      void tell(method, params);
    },

    close() {
      clearTimeout(resting);
      clearTimeout(refreshing);
      return devtools.ask("Target.closeTarget", { targetId }).catch(() => undefined);
    },
  };

  function follow(session: string) {
    options.onSession(session, (method, params) => hear(method, params, session));
  }

  async function addHelper(session: string) {
    await ask("Runtime.addBinding", { name: TELL, executionContextName: HELPER_WORLD }, session);
    await ask(
      "Page.addScriptToEvaluateOnNewDocument",
      { source: HELPER, worldName: HELPER_WORLD, runImmediately: true },
      session,
    );
    await ask(
      "Target.setAutoAttach",
      { autoAttach: true, waitForDebuggerOnStart: false, flatten: true },
      session,
    );
  }

  function change(next: Partial<WebPageState>) {
    const changed = { ...state, ...next };
    if (JSON.stringify(changed) === JSON.stringify(state)) return;
    state = changed;
    onState(state);
  }

  function askPerson(question: WebPageQuestion | undefined, about?: typeof asking) {
    asking = about;
    const { question: _, ...rest } = state;
    state = rest;
    if (question) change({ question });
    else onState(state);
  }

  function hear(method: string, params: Record<string, unknown>, session: string) {
    const { frameId, frame } = params as {
      frameId?: string;
      frame?: { id: string; url: string; unreachableUrl?: string };
    };
    const isWhole = (frame?.id ?? frameId) === targetId;
    switch (method) {
      case "Page.screencastFrame":
        return void showPicture(params as never);
      case "Page.frameNavigated":
        if (isWhole) {
          const { error: _, question: __, ...rest } = state;
          const failed = frame?.unreachableUrl;
          state = { ...rest, ...(failed && { error: state.error ?? { kind: "unreachable" } }) };
          void applyZoom();
          refresh();
          scripts.clear();
          void runScripts(frame?.url ?? "");
        }
        return;
      case "Page.navigatedWithinDocument":
        return refresh();
      case "Page.frameStartedLoading":
        return void (isWhole && change({ isLoading: true }));
      case "Page.frameStoppedLoading":
        if (!isWhole) return;
        change({ isLoading: false });
        void applyZoom();
        refresh();
        void findFailure();
        return void findIcon();
      case "Page.javascriptDialogOpening":
        if (isLeaving && params.type !== "beforeunload") return void refuseDialog();
        return askPerson(dialogOf(params as never));
      case "Page.javascriptDialogClosed":
        return askPerson(undefined);
      case "Page.fileChooserOpened": {
        const { mode, backendNodeId } = params as { mode: string; backendNodeId?: number };
        if (backendNodeId === undefined) return;
        return askPerson(
          { kind: "files", isMultiple: mode === "selectMultiple" },
          { session, nodeId: backendNodeId },
        );
      }
      case "Runtime.bindingCalled": {
        if (scripts.hear(params)) return;
        const told = JSON.parse(String(params.payload)) as Told;
        if (told.kind === "title") return refresh();
        if (told.kind === "menu") return options.onMenu(told);
        if (told.kind === "cursor") return change({ cursor: told.cursor });
        return askPerson(told, { session, contextId: params.executionContextId as number });
      }
      case "Inspector.targetCrashed":
        return change({ error: { kind: "ended" }, isLoading: false });
      case "Target.attachedToTarget": {
        const { sessionId: inner, targetInfo } = params as {
          sessionId: string;
          targetInfo: { type: string };
        };
        if (targetInfo.type !== "iframe") return;
        follow(inner);
        void ask("Runtime.enable", {}, inner)
          .then(() => addHelper(inner))
          .catch(() => undefined);
      }
    }
  }

  async function runScripts(url: string) {
    if (URL.parse(url)?.protocol.startsWith("http")) await scripts.run(url, (await options.scripts()) ?? []);
  }

  async function showPicture({ data, sessionId: frame }: { data: string; sessionId: number }) {
    if (isShown && data !== lastPicture) {
      lastPicture = data;
      onFrame(Buffer.from(data, "base64"), false);
      clearTimeout(resting);
      resting = setTimeout(() => void sharpen(), REST_MS);
    }
    await hasRoom();
    void tell("Page.screencastFrameAck", { sessionId: frame });
  }

  async function sharpen() {
    const before = lastPicture;
    const taking = measuring.then(() =>
      tell("Page.captureScreenshot", { format: "png", optimizeForSpeed: true }),
    );
    measuring = taking;
    const taken = await taking;
    // it has moved meanwhile
    if (taken && isShown && lastPicture === before) onFrame(Buffer.from(String(taken.data), "base64"), true);
  }

  /** Takes over what the page's history says of it. */
  function refresh() {
    clearTimeout(refreshing);
    refreshing = setTimeout(async () => {
      const history = (await tell("Page.getNavigationHistory")) as History | undefined;
      if (!history) return;
      const { currentIndex, entries } = history;
      const { url = "", title = "" } = entries[currentIndex] ?? {};
      const isNew = url === "about:blank";
      change({
        // the first address is still on its way
        ...(!isNew && { url, title: title.slice(0, 300) }),
        canGoBack: currentIndex > 0 && entries[currentIndex - 1]!.url !== "about:blank",
        canGoForward: currentIndex < entries.length - 1,
      });
    }, SETTLE_MS);
  }

  /** A page that wasn't asked for by its address, as by a link, says nowhere else why it didn't come. */
  async function findFailure() {
    const words = `location.protocol === "chrome-error:" && document.querySelector(".error-code")?.textContent`;
    const detail = await evaluate(words).catch(() => undefined);
    if (typeof detail === "string") change({ error: { kind: "unreachable", ...state.error, detail } });
  }

  async function findIcon() {
    const icon = await loadIcon((method, params) => ask(method, params), targetId).catch(() => undefined);
    const { icon: _, ...rest } = state;
    if (icon) change({ icon });
    else if (state.icon) onState((state = rest));
  }

  function resize(next: WebPageSize) {
    size = {
      width: within(next.width, 50, 4_000),
      height: within(next.height, 50, 4_000),
      scale: Math.min(Math.max(Number(next.scale) || 1, 1), 4),
    };
    const { width, height, scale } = size;
    const metrics = { width, height, deviceScaleFactor: scale, mobile: false };
    const resizing = measuring.then(() => ask("Emulation.setDeviceMetricsOverride", metrics));
    measuring = resizing.catch(() => undefined);
    return resizing;
  }

  function applyZoom() {
    const zoom = state.zoom === 1 ? "" : state.zoom;
    return tell("Runtime.evaluate", {
      expression: `document.documentElement?.style.setProperty("zoom", "${zoom}")`,
    });
  }

  async function act(action: WebPageAction): Promise<WebPageAnswer> {
    switch (action.kind) {
      case "navigate":
        await navigate(action.url);
        return {};
      case "back":
      case "forward":
        await step(action.kind === "back" ? -1 : 1);
        return {};
      case "reload":
        await wake();
        if (state.error && state.url) await navigate(state.url);
        else await tell("Page.reload");
        return {};
      case "stop":
        await wake();
        await tell("Page.stopLoading");
        return {};
      case "find": {
        const words = JSON.stringify(action.text);
        const found = await evaluate(`find(${words}, false, ${action.isBackwards === true}, true)`);
        return { isFound: found === true };
      }
      case "zoom":
        change({ zoom: Math.min(Math.max(action.factor, 0.25), 5) });
        await applyZoom();
        return {};
      case "resize":
        await resize(action);
        return {};
      case "copy":
        return { text: String((await evaluate(MARKED_TEXT)) ?? "") };
      case "answer":
        await answer(action);
        return {};
    }
  }

  /** A page that calculates or asks for ever would hear of nothing else. */
  async function wake() {
    isLeaving = true;
    if (state.question && "url" in state.question && state.question.kind !== "leave") await refuseDialog();
    const answers = tell("Runtime.evaluate", { expression: "0" }).then(() => true);
    const isAwake = await Promise.race([answers, sleep(PATIENCE_MS, false, { ref: false })]);
    if (!isAwake && !state.question) await tell("Runtime.terminateExecution");
    isLeaving = false;
  }

  function refuseDialog() {
    return tell("Page.handleJavaScriptDialog", { accept: false });
  }

  async function navigate(url: string) {
    const { error: _, ...rest } = state;
    state = rest;
    change({ isLoading: true, url });
    await wake();
    const { errorText } = (await ask("Page.navigate", { url })) as { errorText?: string };
    // a download, or the next address came meanwhile
    const isFailed = errorText && errorText !== "net::ERR_ABORTED";
    if (!isFailed) return void (errorText && (change({ isLoading: false }), refresh()));
    const detail = errorText.replace("net::", "");
    change({
      isLoading: false,
      error: { kind: detail.startsWith("ERR_CERT") ? "certificate" : "unreachable", detail },
    });
  }

  async function step(by: number) {
    await wake();
    const { currentIndex, entries } = (await ask("Page.getNavigationHistory")) as unknown as History;
    const entry = entries[currentIndex + by];
    if (entry && entry.url !== "about:blank") await ask("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  /** Evaluates an expression in the helper's world, where the page can't have changed what things mean. */
  async function evaluate(expression: string): Promise<unknown> {
    const { executionContextId } = (await ask("Page.createIsolatedWorld", {
      frameId: targetId,
      worldName: HELPER_WORLD,
    })) as { executionContextId: number };
    const { result } = (await ask("Runtime.evaluate", { expression, contextId: executionContextId })) as {
      result?: { value?: unknown };
    };
    return result?.value;
  }

  async function answer({ accept, text, choice, files }: Extract<WebPageAction, { kind: "answer" }>) {
    const { question } = state;
    const about = asking;
    if (!question) return;
    if (question.kind === "choice") {
      askPerson(undefined);
      if (accept && Number.isInteger(choice))
        await tell(
          "Runtime.evaluate",
          { expression: `norvaneChoose(${choice})`, contextId: about?.contextId },
          about?.session,
        );
    } else if (question.kind === "files") {
      askPerson(undefined);
      if (accept && files)
        await ask("DOM.setFileInputFiles", { files, backendNodeId: about?.nodeId }, about?.session);
    } else {
      await tell("Page.handleJavaScriptDialog", { accept, ...(text !== undefined && { promptText: text }) });
    }
  }
}

export type WebPage = Awaited<ReturnType<typeof createWebPage>>;

interface History {
  currentIndex: number;
  entries: { id: number; url: string; title: string }[];
}

function dialogOf({ type, message, url = "", defaultPrompt = "" }: Record<string, string>): WebPageQuestion {
  const text = String(message).slice(0, 2_000);
  if (type === "prompt") return { kind: "prompt", text, url, value: defaultPrompt };
  return { kind: type === "beforeunload" ? "leave" : type === "confirm" ? "confirm" : "alert", text, url };
}

const within = (value: number, least: number, most: number) =>
  Math.min(Math.max(Math.round(value) || least, least), most);
