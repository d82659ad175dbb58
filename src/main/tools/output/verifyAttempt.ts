import type { ToolExecutionContext } from '../registry/toolDefinition.ts';
import { resolveScope } from '../evidence/resolveScope.ts';
import { verify, type VerificationRequest } from '../verification/verify.ts';

/** Verifies what a turn wants to store, and counts its attempts under the key. */
export async function verifyAttempt(
  { workspaceId, task, trace, verifierAttempts }: ToolExecutionContext,
  key: string,
  text: Pick<VerificationRequest, 'content' | 'artifactType' | 'format' | 'citations'>,
) {
  const attempt = (verifierAttempts.get(key) ?? 0) + 1;
  verifierAttempts.set(key, attempt);
  const scopeId = resolveScope(task)?.scopeId ?? null;
  const result = await verify({ ...text, workspaceId, scopeId, incognito: task.incognito, trace, attempt });
  return { attempt, scopeId, result };
}
