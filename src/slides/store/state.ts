import type {
  Presentation,
  SlideAnimation,
  SlideBackground,
  SlideElement,
  SlideElementUpdate,
  SlideFont,
  SlidePage,
  SlidePageLayout,
} from "#protocol/slides/model.ts";

export type SlideSaveStatus = "idle" | "unsaved" | "saving" | "saved" | "error";

interface ProjectSaveState {
  status: SlideSaveStatus;
  error: string | null;
  dirty: boolean;
}

export interface SlideEditorConfig {
  snapToGrid: boolean;
  gridSize: number;
  snapToGuides: boolean;
  /** How near things snap to each other, in pixels of the screen. */
  snapThreshold: number;
  showRuler: boolean;
  showGrid: boolean;
  minZoom: number;
  maxZoom: number;
}

export const DEFAULT_EDITOR_CONFIG: SlideEditorConfig = {
  snapToGrid: true,
  gridSize: 10,
  snapToGuides: true,
  snapThreshold: 5,
  showRuler: false,
  showGrid: false,
  minZoom: 0.1,
  maxZoom: 5,
};

export interface SlideEditorState {
  presentation: Presentation | null;
  currentPageIndex: number;
  /** The selected elements on the current page, in its order. */
  selectedElementIds: readonly string[];
  zoom: number;
  /** How far the page's middle lies from that of the canvas, in pixels of the screen. */
  panX: number;
  panY: number;
  /** Whether the canvas keeps the whole page in sight, until the person zooms or moves it. */
  isFitted: boolean;
  isEditing: boolean;
  /** The element in which the person is writing. */
  editingElementId: string | null;
  /** The cell of a table in which the person writes; others write in its other cells. */
  editingCellId: string | null;
  /** The page to whose notes the person is writing. */
  notesPageId: string | null;
  isDirty: boolean;
  saveStatus: SlideSaveStatus;
  saveError: string | null;
  editorConfig: SlideEditorConfig;
  /** How saving goes with decks that this pane has shown before, by their id. */
  _projectSaveState: Readonly<Record<string, ProjectSaveState>>;
  /** What the server said at the last save. */
  version: number;
}

/**
 * What can be done in a deck. Each makes one new state. What finds nothing to change changes nothing, and doesn't mark
 * the deck as unsaved.
 */
export interface SlideEditorActions {
  currentPage(): SlidePage | null;
  selectedElements(): SlideElement[];
  pageCount(): number;

  setPresentation(presentation: Presentation): void;
  /** Brings fonts of another deck, from which something comes that needs them. */
  bringFonts(fonts: readonly SlideFont[]): void;
  updatePresentationMeta(changes: Partial<Omit<Presentation, "id" | "pages">>): void;
  reset(): void;
  /** Keeps the settings of the editor. */
  resetStore(): void;

  setCurrentPage(index: number): void;
  addPage(afterIndex?: number): void;
  deletePage(index: number): void;
  duplicatePage(index: number): void;
  reorderPages(from: number, to: number): void;
  updatePageBackground(index: number, background: SlideBackground | undefined): void;
  updatePageRemark(index: number, remark: string): void;
  updatePageLayout(index: number, layout: SlidePageLayout | undefined): void;
  updatePageTurningMode(index: number, mode: string | undefined): void;
  /** A page that isn't shown stays in the deck, and the show passes over it. */
  setPageShown(index: number, isShown: boolean): void;
  updatePageMasterElements(index: number, elements: readonly SlideElement[] | undefined): void;
  copyPage(index: number): void;
  cutPage(index: number): void;
  pastePageAfter(index: number): void;

  addElement(element: SlideElement, pageIndex?: number): void;
  addElements(
    elements: readonly SlideElement[],
    pageIndex?: number,
    animations?: readonly SlideAnimation[],
  ): void;
  updateElement(id: string, updates: SlideElementUpdate): void;
  updateElements(changes: readonly { id: string; updates: SlideElementUpdate }[]): void;
  deleteElements(ids: readonly string[]): void;
  duplicateElements(ids: readonly string[]): void;

  bringForward(id: string): void;
  sendBackward(id: string): void;
  bringToFront(id: string): void;
  sendToBack(id: string): void;
  bringForwardSelection(ids: readonly string[]): void;
  sendBackwardSelection(ids: readonly string[]): void;
  bringSelectionToFront(ids: readonly string[]): void;
  sendSelectionToBack(ids: readonly string[]): void;
  toggleVisibility(id: string): void;
  setVisibility(ids: readonly string[], visible: boolean): void;
  toggleLock(id: string): void;
  setLocked(ids: readonly string[], locked: boolean): void;
  setGroupName(ids: readonly string[], name: string): void;
  reorderElements(from: number, to: number): void;
  groupElements(ids: readonly string[]): void;
  ungroupElements(ids: readonly string[]): void;

  addAnimation(animation: SlideAnimation): void;
  updateAnimation(id: string, updates: Partial<Omit<SlideAnimation, "id">>): void;
  removeAnimation(id: string): void;
  reorderAnimations(from: number, to: number): void;

  /** Selects an element; of a group, all of it. */
  selectElement(id: string, additive?: boolean): void;
  selectElements(ids: readonly string[]): void;
  selectAll(): void;
  clearSelection(): void;

  setZoom(zoom: number): void;
  setPan(x: number, y: number): void;
  /** The canvas sets the zoom then, and whenever its room changes. */
  zoomToFit(): void;
  setEditing(id: string | null): void;
  setEditingCell(id: string | null): void;
  updateEditorConfig(changes: Partial<SlideEditorConfig>): void;
  resetEditorConfig(): void;
  markDirty(): void;
  markClean(): void;
  setSaveStatus(status: SlideSaveStatus, error?: string | null, projectId?: string): void;
  setVersion(version: number): void;
  /** What `undo` and `redo` answered. */
  applyHistoryPages(pages: readonly SlidePage[]): void;
  /**
   * What others have done, by the shared document: not unsaved, no step to undo, and the selection stays where its
   * elements are still there.
   */
  applyRemote(pages: readonly SlidePage[], changes?: Partial<Omit<Presentation, "id" | "pages">>): void;
}

export type SlideEditorStore = SlideEditorState & SlideEditorActions;

export const NOT_WRITING = { isEditing: false, editingElementId: null, editingCellId: null };

export const INITIAL_STATE: SlideEditorState = {
  presentation: null,
  currentPageIndex: 0,
  selectedElementIds: [],
  zoom: 1,
  panX: 0,
  panY: 0,
  isFitted: true,
  ...NOT_WRITING,
  notesPageId: null,
  isDirty: false,
  saveStatus: "idle",
  saveError: null,
  editorConfig: DEFAULT_EDITOR_CONFIG,
  _projectSaveState: {},
  version: 0,
};

/** What the parts of the store work with. */
export interface StoreTools {
  get(): SlideEditorStore;
  set(changes: Partial<SlideEditorState>): void;
  /** The same, and the deck has unsaved edits from then on. */
  edit(changes: Partial<SlideEditorState>): void;
  /** Puts other pages into the deck. */
  editPages(pages: readonly SlidePage[], changes?: Partial<SlideEditorState>): void;
  /** Puts another page into the place of one; nothing where `change` answers the same or nothing. */
  editPage(
    index: number,
    change: (page: SlidePage) => SlidePage | undefined,
    changes?: Partial<SlideEditorState>,
  ): void;
}
