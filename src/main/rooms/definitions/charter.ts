import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, programCharters, timestamp } from '#main/db/index.ts';
import { ensureProgramCharterRow, readProgramCharterRow, type ProgramCharterRow } from './charterRow.ts';
import { requireProgram } from './programs.ts';
import { keepingAcceptedScope } from '../jobs/background/scope.ts';

type CharterChange = Partial<typeof programCharters.$inferInsert>;

function writeAsOwner(workspaceId: string, programId: string, change: CharterChange): ProgramCharterRow {
  requireProgram(workspaceId, programId);
  return getDb()
    .update(programCharters)
    .set({ ...change, updatedAt: timestamp(), updatedBy: 'user' })
    .where(eq(programCharters.id, ensureProgramCharterRow(workspaceId, programId).id))
    .returning()
    .get();
}

/** The owner's standing word on a room. A room without a charter has an empty one. */
export function getProgramCharter(workspaceId: string, programId: string) {
  const row = readProgramCharterRow(workspaceId, programId);
  return {
    goalText: row?.goalText ?? '',
    guardrailsText: row?.guardrailsText ?? '',
    cadence: row?.cadenceJson ?? null,
    pausedAt: row?.pausedAt ?? null,
  };
}

/** Writes the fields that are given. */
export function saveProgramCharterAsOwner(input: {
  workspaceId: string;
  programId: string;
  goalText?: string | undefined;
  guardrailsText?: string | undefined;
  cadence?: Record<string, unknown> | null | undefined;
}): ProgramCharterRow {
  const { workspaceId, programId, goalText, guardrailsText, cadence } = input;
  return keepingAcceptedScope(input, () =>
    writeAsOwner(workspaceId, programId, { goalText, guardrailsText, cadenceJson: cadence }),
  );
}

/** Only the mark changes, and firings ask for it: which jobs are on or off stays exactly as the owner left it. */
export function setProgramPaused(
  workspaceId: string,
  programId: string,
  paused: boolean,
): { paused: boolean } {
  const since = readProgramCharterRow(workspaceId, programId)?.pausedAt ?? timestamp();
  writeAsOwner(workspaceId, programId, { pausedAt: paused ? since : null });
  if (!paused) executionEngine.dequeueNext(workspaceId);
  return { paused };
}
