import { createHash } from 'node:crypto';
import { eq } from 'drizzle-orm';
import { executionEngine } from '#main/contracts/engine.ts';
import { getDb, runSteps } from '#main/db/index.ts';
import { ServiceError } from '#main/lib/index.ts';
import { agentRuntime } from '#main/runtime/index.ts';
import { hasHeldBack, isFinalRunStatus, type RunStatus } from '#shared/schemas/runStatus.ts';
import { wasHeldBack } from '../checks/heldBack.ts';
import { chatGateStore } from '../gates/chatGateStore.ts';
import { readStepEvents } from '../loop/stepRow.ts';
import { listCommittedSends, listPendingSends } from '../outward/sendRecords.ts';
import { readRun, type RunRow, writeRun } from '../runs.ts';
import { runStatus } from '../stateMachine.ts';
import { insertRunCommand } from './insertRunCommand.ts';
import { consumeRecords, readCommands } from './runCommands.ts';

// What the owner says to a run: stored first, so that it outlives a crash, and then handed to the engine.

interface OwnerCommand {
  runId: string;
  /** The part of the window that the owner has answered in. */
  origin?: string | undefined;
}

type ShownStep = Pick<typeof runSteps.$inferSelect, 'name' | 'retryCount' | 'output'>;

/** Tells what the owner was shown of a waiting step from whatever it may ask later under the same id. */
export const stepMark = ({ name, retryCount, output }: ShownStep): string =>
  createHash('sha256')
    .update(JSON.stringify([name, retryCount, output]))
    .digest('base64url');

interface StepDecision extends OwnerCommand {
  stepId: string;
  approved: boolean;
  /** The `stepMark` of what was decided on. Anything else is refused. */
  seen?: string | undefined;
}

export function decideStep({ approved, seen, ...command }: StepDecision): void {
  const { runId, stepId } = command;
  const type = approved ? 'approve' : 'reject';
  const isOver = isFinalRunStatus(requireStatus(runId));
  if (seen !== undefined) requireSeen(stepId, seen);
  // The second click of two may come when the first has already ended the run.
  if (isOver && readCommands(runId, type).some((given) => given.stepId === stepId)) return;
  if (isOver) throw notUsed(ENDED);
  insertRunCommand({ ...command, type });
  executionEngine.approveStep(runId, stepId, approved);
}

export function approveRemainingSteps(command: OwnerCommand & { stepId: string }): void {
  // A late click must not approve what a retry of the run would ask.
  if (isFinalRunStatus(requireStatus(command.runId))) return;
  insertRunCommand({ ...command, type: 'approve_all' });
  consumeRecords(command.runId, 'approve_all');
  executionEngine.approveAllSteps(command.runId, command.stepId);
}

export function approveToolPrompts(command: OwnerCommand): void {
  const { runId } = command;
  if (isFinalRunStatus(requireStatus(runId)) || executionEngine.isToolAutoApprovedForRun(runId)) return;
  insertRunCommand({ ...command, type: 'approve_tools' });
  executionEngine.setToolAutoApprovalForRun(runId);
  consumeRecords(runId, 'approve_tools');
}

export function answerRun({
  inputId,
  answer,
  ...command
}: OwnerCommand & { inputId: string; answer: string }) {
  const { runId } = command;
  const isOver = isFinalRunStatus(requireStatus(runId));
  const given = answersTo(runId, inputId);
  if (given.some((other) => other !== answer)) throw notUsed(CHANGED);
  if (isOver && given.length === 0) throw notUsed(ENDED);
  insertRunCommand({ ...command, type: 'provide_input', payload: { inputId, answer } });
  executionEngine.provideInput(runId, inputId, answer);
}

/** The agent reads the note before it next decides what to do. Until then it stays stored. */
export function steerRun({ message, ...command }: OwnerCommand & { message: string }): void {
  if (isFinalRunStatus(requireStatus(command.runId))) {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'This run has ended, so its agent no longer reads instructions. Start it again to use yours.',
    );
  }
  insertRunCommand({ ...command, type: 'steer', payload: { message } });
  agentRuntime.steerRun(command.runId, message);
}

/** Goes on with a run that was paused, or that an exit has interrupted and nothing resumes by itself. */
export function resumeRun(runId: string, explicitContinue = false): void {
  const run = readRun(runId);
  if (run && hasDoubtfulSend(run)) writeRun(runId, ASKED_FROM_NOW_ON);
  executionEngine.resumeRun(runId, explicitContinue);
}

/** Without a step it retries the one that failed. */
export function retryStep(runId: string, stepId = '', note = ''): void {
  const status = requireStatus(runId);
  if (status !== 'failed' && status !== 'completed_with_errors') {
    throw new ServiceError(
      'PRECONDITION_FAILED',
      'Only a run that failed or finished with issues can be retried. Start a new run instead.',
    );
  }
  const message = note.trim();
  if (message) insertRunCommand({ runId, type: 'steer', payload: { message } });
  const run = readRun(runId);
  // It begins anew, and may do again what it has done.
  if (run && (listCommittedSends(run.workspaceId, runId).length > 0 || hasDoubtfulSend(run))) {
    writeRun(runId, ASKED_FROM_NOW_ON);
  }
  executionEngine.retryStepWithInstructions(runId, stepId, message);
}

/** Somebody is there now, who can say whether more may follow what it has sent. */
const ASKED_FROM_NOW_ON = { approvalPolicy: 'interactive' } as const;

/** What may have left already, or was held back for want of somebody to ask. */
const hasDoubtfulSend = (run: RunRow): boolean =>
  listPendingSends(run.workspaceId, run.id).length > 0 ||
  hasHeldBack(run) ||
  readStepEvents(run.id).some(wasHeldBack);

function requireSeen(stepId: string, seen: string): void {
  const step = getDb().select().from(runSteps).where(eq(runSteps.id, stepId)).get();
  if (step?.status !== 'awaiting_approval' || stepMark(step) !== seen) throw notUsed(CHANGED);
}

const CHANGED =
  'This has been changed or answered in the meantime, so your decision was not used. Look at it again.';
const ENDED = 'This run has ended, so your decision was not used. Start it again to use it.';

const notUsed = (message: string) => new ServiceError('CONFLICT', message);

/** What the owner has said to a question, here or in the chat in which it was asked. The first answer counts. */
function answersTo(runId: string, inputId: string): unknown[] {
  // Asked again under the same id, it takes a new one.
  const isOpen = readRun(runId)?.pendingInput?.inputId === inputId;
  const stored = readCommands(runId, 'provide_input').filter(
    ({ payload, consumedAt }) => payload?.inputId === inputId && !(isOpen && consumedAt),
  );
  const inChat = chatGateStore.getByInputId(inputId);
  return [
    ...stored.map(({ payload }) => payload?.answer),
    ...(inChat?.status === 'answered' ? [inChat.answer] : []),
  ];
}

function requireStatus(runId: string): RunStatus {
  const status = runStatus(runId);
  if (!status) throw new ServiceError('NOT_FOUND', `Run ${runId} not found`);
  return status;
}
