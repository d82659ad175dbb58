/** Chats whose titles begin like this belong to another screen than the chat's own list. */
export const PLANNING_SESSION_TITLE_PREFIX = '[Planning] ';
export const AGENT_BUILDER_SESSION_TITLE_PREFIX = '[AgentBuilder] ';
export const AUTHORING_SESSION_TITLE_PREFIX = '[Authoring] ';
export const ROOM_SESSION_TITLE_PREFIX = '[Room] ';
/** A direct conversation with one agent. */
export const DIRECT_SESSION_TITLE_PREFIX = '[Direct] ';
