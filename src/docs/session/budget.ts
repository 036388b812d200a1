import type { TFunction } from "i18next";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { withDecimals } from "#src/services/figures.ts";

export interface ContentBudgetResult {
  reason: "content_bytes" | "top_level_blocks";
  contentBytes: number;
  maxContentBytes: number;
  topLevelBlocks: number;
  maxTopLevelBlocks: number;
}

const MEGABYTE = 1024 * 1024;
const MAX_CONTENT_BYTES = 8 * MEGABYTE;
const MAX_TOP_LEVEL_BLOCKS = 20_000;

/** Says what is too much for an editor; nothing when it can open it. */
export function findBudgetProblem(document: DocumentNode): ContentBudgetResult | undefined {
  const result = {
    contentBytes: new TextEncoder().encode(JSON.stringify(document)).length,
    maxContentBytes: MAX_CONTENT_BYTES,
    topLevelBlocks: document.content?.length ?? 0,
    maxTopLevelBlocks: MAX_TOP_LEVEL_BLOCKS,
  };
  if (result.contentBytes > MAX_CONTENT_BYTES) return { ...result, reason: "content_bytes" };
  if (result.topLevelBlocks > MAX_TOP_LEVEL_BLOCKS) return { ...result, reason: "top_level_blocks" };
  return undefined;
}

export function formatContentBudgetError(result: ContentBudgetResult, translate: TFunction): string {
  const { reason, contentBytes, maxContentBytes, topLevelBlocks: blocks, maxTopLevelBlocks } = result;
  const sizeMb = withDecimals(contentBytes / MEGABYTE, 1);
  if (reason === "content_bytes")
    return translate(
      "kivdoc:contentBudgetExceededBytes",
      "文档内容过大（约 {{sizeMb}} MB，上限 {{maxMb}} MB），已停止加载以免卡死。请从版本历史恢复到安全快照，或导出诊断信息后联系支持。",
      { sizeMb, maxMb: (maxContentBytes / MEGABYTE).toFixed(0), blocks },
    );
  return translate(
    "kivdoc:contentBudgetExceededBlocks",
    "文档块数异常（{{blocks}}，上限 {{maxBlocks}}），已停止加载以免卡死。请从版本历史恢复到安全快照，或导出诊断信息后联系支持。",
    { sizeMb, blocks, maxBlocks: maxTopLevelBlocks },
  );
}
