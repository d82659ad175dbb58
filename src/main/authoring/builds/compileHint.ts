import { classifyCompileError, type CompileHint } from '#main/models/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';

/** What is wrong with a step decides how good a model works on it. Absent when the compiler found nothing. */
export function deriveCompileTierHint({
  session,
  stepId,
  allSteps,
}: {
  session: Pick<AuthoringSession, 'compileDiagnostics'>;
  stepId: string;
  allSteps: readonly unknown[];
}): CompileHint | undefined {
  const errors =
    session.compileDiagnostics?.compilationErrors.filter((error) => error.stepId === stepId) ?? [];
  const deciding = errors.find(({ severity }) => severity === 'hard') ?? errors[0];
  return deciding && { errorClass: classifyCompileError(deciding.code), stepCount: allSteps.length };
}
