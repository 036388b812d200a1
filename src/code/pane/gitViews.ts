import { type ComponentType } from "react";
import { late } from "#src/ui/late.ts";

/** What the code pane gives the parts of it that show git. */
export interface GitViewProps {
  rootPath: string;
  spaceId: string | null;
  tabScopeKey: string;
  /** Shows a file in the editor area: the next one takes its place, unless it `stays`. */
  onOpenFile: (path: string, how?: OpenFileHow) => void;
}

export interface OpenFileHow {
  stays?: boolean;
  /** Whether the file opens with what is new in it since the last commit. */
  withChanges?: boolean;
}

export interface GitViews {
  /** The sidebar's tab "Git". */
  GitPanel: ComponentType<GitViewProps>;
  /** Shows only what changed, in place of the tree in the sidebar's tab "Files". */
  ChangedFiles: ComponentType<GitViewProps>;
}

type LazyViews = { [Name in keyof GitViews]: ComponentType<GitViewProps> };

let views: LazyViews | undefined;

/** Registers the views for git, without which the pane has no tab for it. Their code loads when they show. */
export function registerGitViews(load: () => Promise<GitViews>): void {
  const only = (name: keyof GitViews) => late(async () => ({ default: (await load())[name] }));
  views = { GitPanel: only("GitPanel"), ChangedFiles: only("ChangedFiles") };
}

export const gitViews = (): LazyViews | undefined => views;
