/*
 * Turns a program's stored charter into a block of prompt text.
 */
import { and, eq } from 'drizzle-orm';
import { getDb, programCharters } from '#main/db/index.ts';
import { createLogger } from '#main/log/index.ts';

const log = createLogger('briefing');

/** The owner's goal and guardrails for a program's room; null when there are none. Never fails a run. */
export function renderCharterBlock(workspaceId: string, programId: string): string | null {
  try {
    const charter = getDb()
      .select()
      .from(programCharters)
      .where(and(eq(programCharters.workspaceId, workspaceId), eq(programCharters.programId, programId)))
      .get();
    const goal = charter?.goalText.trim();
    const guardrails = charter?.guardrailsText.trim();
    // Texts are trimmed first, so a charter of blanks alone gives null and not a bare heading.
    if (!goal && !guardrails) return null;
    // A missing part is falsy and is filtered out: guardrails 'No refunds' without a goal give
    // four lines, namely the heading, 'Guardrails:', 'No refunds' and the closing guidance.
    return [
      '# Room charter (accepted by the owner)',
      goal && `Goal: ${goal}`,
      guardrails && `Guardrails:\n${guardrails}`,
      "Let this charter steer what you prioritize, recommend and flag. It is the owner's standing guidance for this room: follow its spirit, and say so when a result conflicts with it.",
    ]
      .filter(Boolean)
      .join('\n');
  } catch (err) {
    log.warn({ err, programId }, 'charter briefing render failed (non-fatal)');
    return null;
  }
}
