/** Connection tools of always-on connections that a turn starts with. */
export const MAX_AUTO_TOOLS = 15;

/** Characters of streamed text that a window that comes back is given. */
export const MAX_CHAT_ACCUMULATED_TEXT = 500_000;
/** Events kept for a window that comes back, and with a saved answer. */
export const MAX_CHAT_TRACE_EVENTS = 2000;
export const MAX_TEXT_SEGMENT_CHARS = 4000;

/** Opens the message that tells the model where its plan stands; there is at most one in a conversation. */
export const PLAN_SENTINEL = '[[tavrin:plan-status]]';

export const MAX_TOOL_RESULT_CHARS = 16_000;
export const MAX_TOOL_RESULT_CHARS_FULL = 80_000;

export const ERROR_META_MAX_CHARS = 500;

/** Rounds of tool calls of a turn whose task sets no limit. */
export const DEFAULT_MAX_TOOL_ITERATIONS = 100;
