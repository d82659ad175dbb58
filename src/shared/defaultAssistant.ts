/** The built-in assistant has no row among the agents; work without a chosen agent names it. */
export const DEFAULT_ASSISTANT_AGENT_ID = '__assistant__';
export const DEFAULT_ASSISTANT_AGENT_NAME = 'AI Assistant';
