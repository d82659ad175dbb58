/** Where the result of a tool went, and what the model is told about it. */
export interface StageOutcome {
  route: 'staged_records' | 'empty' | 'evidence';
  collection?: string;
  count: number;
  handle: Record<string, unknown>;
  /** The fields of the result whose content can be read back, the least needed first. */
  storedFields: readonly string[];
}

export const NOT_FOUND_HINT =
  'Nothing was found. "Not found" is a valid answer: say so, or search differently; never fill the gap from memory.';
