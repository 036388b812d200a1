import { type ComponentType, createElement, type ReactNode } from "react";
import { late } from "#src/ui/late.ts";

export interface GitFlowSwitch {
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export interface CodeViewProps {
  rootPath: string;
  spaceId: string | null;
  /** The folder's id in `useContextFolderStore`. */
  resourceId: string;
  /** The path of something in the folder to show first. */
  revealPath: string | undefined;
  /** The switch for git; off, the folder shows without it. */
  gitFlowSwitch: GitFlowSwitch | undefined;
  /** Says that the folder has a repository, as is known before git has answered. */
  assumeGitRepo: true;
  isPaneActive: boolean;
  tabScopeKey: string;
  contextTabKey: string;
  /** The folder can't be read any more. */
  onLost: () => void;
}

type DrawCodeView = (props: CodeViewProps & { key: string }) => ReactNode;

let draw: DrawCodeView | undefined;

/** What shows folders that are repositories. Without it they look like all others. */
export function registerCodeView(load: () => Promise<{ default: ComponentType<CodeViewProps> }>): void {
  const CodeView = late(load);
  draw = (props) => createElement(CodeView, props);
}

export const codeView = (): DrawCodeView | undefined => draw;
