/** Fixed for each workspace, so that a second install finds the first. */
export const leadsArtifactId = (workspaceId: string): string => `leads-sheet-${workspaceId}`;
