/** Where a new room is set up with an agent at its head. */
export const addToTeamHref = (agentId: string): string => `/programs/new?lead=${encodeURIComponent(agentId)}`;
