import { failuresOf } from "../core/failure.ts";

export const resourceFailure = failuresOf({
  PARENT_DEPTH: {
    status: 409,
    zh: "最多嵌套 4 层，无法继续添加子文档",
    en: "Pages can be nested up to four levels.",
  },
  MAKER_TAKES_IT: {
    status: 403,
    zh: "只有创建者能把它移出项目",
    en: "Only the person who made this can take it out of the project.",
  },
  PARENT_CYCLE: {
    status: 409,
    zh: "不能移动到自身或其下级中",
    en: "Nothing can be moved into itself.",
  },
});
