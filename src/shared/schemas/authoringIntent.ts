/** In characters; the whole goal stays in the intent's `raw`. */
export const AUTHORING_INTENT_OBJECTIVE_MAX_LEN = 2000;

/** In characters; the title in the header of the authoring screen. */
export const AUTHORING_PLAYBOOK_DISPLAY_TITLE_MAX_LEN = 80;
