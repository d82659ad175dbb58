import { AgentRuntime } from './AgentRuntime.ts';

/** The one runtime of the application. Work that one agent hands to another gets a runtime of its own. */
export const agentRuntime = new AgentRuntime();
