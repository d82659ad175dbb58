import { createLogger } from '#main/log/index.ts';
import { severityForError } from '#main/plans/index.ts';
import type { CompilationError } from '#shared/schemas/compilationError.ts';
import type { CompileQuestion } from '#shared/schemas/compileQuestion.ts';

const log = createLogger('semantic-compile');

/** Compiles in a row with the same hard errors. */
const HARD_LOOP_THRESHOLD = 3;
/** Compiles in a row with the same questions. One more, since the owner may be on the way to answering. */
const QUESTION_LOOP_THRESHOLD = 4;

interface LoopState {
  hardFp: string;
  hardCount: number;
  hardStreak: number;
  questionFp: string;
  questionStreak: number;
}

const loops = new Map<string, LoopState>();
/** Since the start. They are logged with every loop. */
const counters = { attemptsWithHardErrors: 0, firings: 0 };

type Fault = Pick<CompilationError, 'code' | 'stepId' | 'toolName' | 'policyReason'>;

const isHard = (error: Fault): boolean => severityForError(error) === 'hard';

const hardFingerprint = (errors: readonly Fault[]): string =>
  errors
    .filter(isHard)
    .map(({ code, stepId = '', toolName = '', policyReason = '' }) =>
      JSON.stringify({ code, stepId, toolName, policyReason }),
    )
    .toSorted()
    .join('|');

/** A binder's questions of one kind share their id, so the target belongs to it. */
const questionFingerprint = (questions: readonly CompileQuestion[]): string =>
  questions
    .map(({ id, target }) => JSON.stringify([id, target?.operationId, target?.toolName, target?.field]))
    .toSorted()
    .join('|');

export const forgetCompileAttempts = (sessionId: string): void => void loops.delete(sessionId);

/** Notices a planner that runs into the same wall again and again. After a loop the count starts afresh. */
export function recordSemanticCompileAttempt(
  sessionId: string,
  errors: readonly Fault[],
  questions: readonly CompileQuestion[] = [],
): { loopDetected: boolean; streakCount: number; hardErrorCount: number; fingerprint: string } {
  const last = loops.get(sessionId);
  const hardFp = hardFingerprint(errors);
  const hardCount = errors.filter(isHard).length;
  const questionFp = questionFingerprint(questions);
  let hardStreak = 0;
  let questionStreak = 0;
  if (hardCount > 0) {
    counters.attemptsWithHardErrors++;
    hardStreak = last?.hardFp === hardFp && last.hardCount === hardCount ? last.hardStreak + 1 : 1;
  } else if (questions.length > 0) {
    questionStreak = last?.questionFp === questionFp ? last.questionStreak + 1 : 1;
  }

  const streakCount = Math.max(hardStreak, questionStreak);
  const loopDetected = hardStreak >= HARD_LOOP_THRESHOLD || questionStreak >= QUESTION_LOOP_THRESHOLD;
  if (loopDetected) {
    counters.firings++;
    log.warn({ sessionId, streakCount, ...counters }, 'the planner repeats a failing compile');
  }
  if (loopDetected || streakCount === 0) loops.delete(sessionId);
  else loops.set(sessionId, { hardFp, hardCount, hardStreak, questionFp, questionStreak });
  return { loopDetected, streakCount, hardErrorCount: hardCount, fingerprint: hardFp };
}
