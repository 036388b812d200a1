/** What one table takes. */
export const TABLE_LIMITS = {
  fields: 200,
  views: 100,
  choices: 500,
  rules: 50,
  sorts: 16,
  /** Records for each request that writes. */
  write: 1000,
  page: 500,
  /** How many records a page of ids alone has. */
  idPage: 10_000,
  text: 100_000,
  /** Letters that can be searched for. */
  search: 1000,
  records: 500_000,
  /** How many records one PDF holds. */
  printed: 20_000,
  /** Levels of records below others. */
  depth: 4,
  calendarDays: 366,
  kanbanSlice: 50,
} as const;

export const GRID_MAX_GROUP_LEVELS = 3;
