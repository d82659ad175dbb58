/** It counts characters. */
export const PLANNER_SYSTEM_INSTRUCTIONS_CAP = 26_000;
export const PLANNER_AUTHORING_ADDENDUM_CAP = 26_000;
export const PLANNER_STRICT_BINDING_ADDENDUM_CAP = 3000;

export const DEFAULT_TOP_N_HINTS = 5;
/** From 0 to 1; below it no template is close enough to be shown. */
export const DEFAULT_TEMPLATE_THRESHOLD = 0.4;
