/** In US dollars, for a run whose agent has no ceiling of its own. */
export const DEFAULT_MAX_COST_USD = 5;

/** Characters of a tool's result that a model gets to see; the larger limit is for results asked for in full. */
export const MAX_TOOL_RESULT_CHARS = 16_000;
export const MAX_TOOL_RESULT_CHARS_FULL = 80_000;

/** Characters of the context that is put together for a model. */
export const CONTEXT_BUDGET_CHARS = 32_000;
export const WIZARD_CONTEXT_BUDGET_CHARS = 96_000;

/** The input of a playbook's run that names the document it works on. */
export const BOUND_ARTIFACT_INPUT_KEY = 'boundArtifactId';
