import { eq } from 'drizzle-orm';
import type { AgentTask } from '#main/contracts/agents.ts';
import { artifacts, getDb } from '#main/db/index.ts';
import { BOUND_ARTIFACT_INPUT_KEY } from '#shared/runLimits.ts';

type BoundPage =
  | { pageContext: NonNullable<AgentTask['pageContext']>; reason?: undefined }
  | { pageContext?: undefined; reason: 'no_bound_id' | 'artifact_not_found' | 'workspace_mismatch' };

/** Lets the agent of a run that is bound to a document see it like a page that the owner has open. */
export function resolveBoundPageContext({
  runInputs,
  runWorkspaceId,
}: {
  runInputs: Record<string, unknown>;
  runWorkspaceId: string;
}): BoundPage {
  const entityId = runInputs[BOUND_ARTIFACT_INPUT_KEY];
  if (typeof entityId !== 'string' || !entityId) return { reason: 'no_bound_id' };
  const artifact = getDb()
    .select({ workspaceId: artifacts.workspaceId })
    .from(artifacts)
    .where(eq(artifacts.id, entityId))
    .get();
  if (!artifact) return { reason: 'artifact_not_found' };
  if (artifact.workspaceId !== runWorkspaceId) return { reason: 'workspace_mismatch' };
  return { pageContext: { page: 'artifacts', entityType: 'artifact', entityId } };
}
