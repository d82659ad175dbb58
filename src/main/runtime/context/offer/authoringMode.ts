/*
 * Looks up the authoring mode of a session and judges from it whether a tool fits there. A
 * mismatch becomes a verdict with a reason that names the tool; a mode that is unknown or cannot
 * be read counts as no mode.
 */
import { eq } from 'drizzle-orm';
import { authoringSessions, getDb } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';
import type { AuthoringMode, ToolDefinition } from '#main/tools/index.ts';

const log = createLogger('authoring-mode');

/** Undefined for anything that is no mode, also when the session cannot be read. */
export function getAuthoringMode(sessionId: string): AuthoringMode | undefined {
  try {
    const mode = getDb()
      .select({ mode: authoringSessions.authoringMode })
      .from(authoringSessions)
      .where(eq(authoringSessions.id, sessionId))
      .get()?.mode;
    // The column can hold other text, so it is compared with both modes here instead of being
    // trusted to its type.
    return mode === 'legacy' || mode === 'semantic_ir' ? mode : undefined;
  } catch (err) {
    log.warn({ err, sessionId }, 'getAuthoringMode lookup failed');
    return undefined;
  }
}

export type AuthoringModeVerdict =
  | { blocked: false }
  | { blocked: true; block: { tool: string; mode?: AuthoringMode; reason: string } };

/** Whether a tool belongs to another way of writing playbooks than that of the session. */
export function evaluateAuthoringModeGuard(
  tool: Pick<ToolDefinition, 'name' | 'excludedInAuthoringModes' | 'restrictedToAuthoringModes'> | undefined,
  authoringSessionId: string | undefined,
): AuthoringModeVerdict {
  // Outside of a session nothing is blocked, not even a restricted tool.
  if (!tool || !authoringSessionId) return { blocked: false };
  const { name, excludedInAuthoringModes: excluded = [], restrictedToAuthoringModes: only = [] } = tool;
  // A tool without lists is settled before the database is read.
  if (excluded.length === 0 && only.length === 0) return { blocked: false };
  const mode = getAuthoringMode(authoringSessionId);
  const block = (reason: string): AuthoringModeVerdict => ({
    blocked: true,
    block: { tool: name, ...(mode && { mode }), reason },
  });
  if (mode && excluded.includes(mode)) return block(`${name} is not available in authoring mode "${mode}".`);
  // A missing mode fails a restriction but never triggers an exclusion: with only semantic_ir
  // allowed and no mode, the tool is blocked.
  if (only.length > 0 && !(mode && only.includes(mode))) {
    const current = mode ? `current: "${mode}"` : 'no authoring session active';
    return block(`${name} requires authoring mode ∈ {${only.join(', ')}} (${current}).`);
  }
  return { blocked: false };
}
