/*
 * Finds the questions that jobs have open for the owner and hands his answer to the run. The list
 * is worked out from runs and their step events on each call. An answer looks its question up in a
 * fresh list, so one settled meanwhile gives undefined. It then goes through `answerRun` if the
 * run has an open input, or else into the step's log as a settled call, followed by a retry.
 */
import { isNull } from 'drizzle-orm';
import type { HeldQuestion } from '#main/contracts/heldMessages.ts';
import { workflowRuns } from '#main/db/index.ts';
import { hasWorkReadOutside } from '#main/lib/index.ts';
import { isRecord, textOf } from '#shared/isRecord.ts';
import { hasHeldBack } from '#shared/schemas/runStatus.ts';
import { callsHeldBack, questionOf, settledBy, type HeldCall } from '../checks/heldBack.ts';
import { runsWithMessages } from '../checks/heldMessages.ts';
import { withSentMeanwhile } from '../checks/sentMeanwhile.ts';
import { readStep, readStepEvents, storedEvents, writeStep } from '../loop/stepRow.ts';
import type { RunRow } from '../runs.ts';
import { answerRun, retryStep } from './ownerCommands.ts';

interface OpenQuestion extends HeldQuestion {
  run: RunRow;
  call: HeldCall;
}

/** Also one that the owner has opened on Home and not answered yet. Rooms ask in cards of their own. */
const openQuestions = (workspaceId: string): OpenQuestion[] =>
  runsWithMessages(workspaceId, isNull(workflowRuns.roomId)).flatMap((run) =>
    callsHeldBack(readStepEvents(run.id)).flatMap((call) => {
      const question = questionOf(call);
      const shown = isRecord(run.pendingInput?.props) ? run.pendingInput.props.question : undefined;
      // The question on show is matched by its text. Without the test for undefined, a call that
      // has no `question` would match a run that shows none.
      const isOpen = shown !== undefined && isRecord(call.input) && shown === call.input.question;
      if (!question || !(isOpen || hasHeldBack(run))) return [];
      const job = run.playbookName || run.taskTitle || 'A task';
      return {
        id: `${run.id}:${call.place}`,
        job,
        question,
        isOutside: hasWorkReadOutside(run.id),
        run,
        call,
      };
    }),
  );

export const listHeldQuestions = (workspaceId: string): HeldQuestion[] =>
  openQuestions(workspaceId).map(({ id, job, question, isOutside }) => ({ id, job, question, isOutside }));

/** Those of jobs that have read of one of these people, without a word of the question. */
export const questionsAbout = (
  workspaceId: string,
  people: readonly string[],
): Pick<HeldQuestion, 'id' | 'job'>[] =>
  openQuestions(workspaceId).filter(({ run }) => {
    // A plain substring search in lower-cased text, so `people` must come in lower case: `Ann`
    // would never be found, while `ann` is also found in `joanne`.
    const read = JSON.stringify(readStepEvents(run.id)).toLowerCase();
    return people.some((address) => read.includes(address));
  });

/** The run goes on as if the owner had answered on Home. Undefined when the question waits no more. */
export function answerHeldQuestion(
  workspaceId: string,
  id: string,
  answer: { answer: string; meaning?: string },
): { runId: string } | undefined {
  const asked = openQuestions(workspaceId).find((one) => one.id === id);
  if (!asked) return undefined;
  const { run, call } = asked;
  const runId = run.id;
  const inputId = textOf(run.pendingInput?.inputId);
  const step = readStep(runId);
  // The owner's words and their meaning travel as one JSON string, since an input takes a single
  // text.
  if (inputId) answerRun({ runId, inputId, answer: JSON.stringify(answer) });
  else if (step) {
    const output = withSentMeanwhile(runId, answer);
    // The log must hold the settled call before the retry below sets the run going.
    const events = [...storedEvents(step), ...settledBy(call, { output, outcome: 'ok' })];
    writeStep(step.id, { eventLog: events.map((event) => ({ ...event })) });
    retryStep(runId);
  }
  return { runId };
}
