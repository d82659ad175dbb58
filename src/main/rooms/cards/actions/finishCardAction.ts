/*
 * Provides the tool with which a run that was started from a card button reports how its work
 * ended. The handler first makes sure that the caller is a main run, carries the button's stamp
 * and is bound to a card; if not, it throws before anything is written. It then closes the card if
 * that was asked for and is still allowed, and stores the outcome in the run's inputs. Closing
 * comes first because the stored outcome says whether it succeeded.
 */
import { z } from 'zod';
import { timestamp } from '#main/db/index.ts';
import { defineTool, requiredText, type ToolExecutionContext } from '#main/tools/index.ts';
import { textOf } from '#shared/isRecord.ts';
import { roomInputsOf } from '#shared/rooms/index.ts';
import { requestAndRunOf, writeRoomRunInputs } from '../../requests/requestRows.ts';
import { canonicalRoomResultBinding } from '../answers/binding.ts';
import { changeCard, type CardAddress } from '../store/changeCard.ts';
import { roomCardIsLocked } from '../store/ownerWork.ts';
import { getRoomRecord } from '../store/records.ts';

/**
 * A longer summary is cut and not refused, so a report does not fail for its length.
 */
const MAX_SUMMARY = 500;

const ReportSchema = z.object({
  outcome: z.enum(['done', 'not_done']),
  summary: requiredText
    .transform((text) => text.slice(0, MAX_SUMMARY))
    .describe('One line that the owner reads on the card: what was done, or why not and what would help.'),
  completeCard: z
    .boolean()
    .optional()
    .describe(
      'True only when the work is done and nothing on the card is left for the owner. It closes the card.',
    ),
});

function finishCardAction(
  { outcome, summary, completeCard }: z.infer<typeof ReportSchema>,
  { workspaceId, task }: ToolExecutionContext,
) {
  if (task.parentRunId || task.isSubAgent)
    throw new Error("Only the card's own room run can report its outcome.");
  const run = task.runId ? requestAndRunOf(workspaceId, task.runId)?.run : undefined;
  // Without a run, empty inputs stand in so that this line can be read; the next check then
  // throws.
  const { roomCardAction: stamp, roomProgramId: programId } = roomInputsOf(run ?? { inputs: {} });
  if (!run || !stamp) throw new Error('Only a run started from a card button can report a card action.');
  const binding = canonicalRoomResultBinding(workspaceId, run.id);
  if (!programId || !binding) throw new Error('This run is not bound to a card.');

  // One moment for both the receipt on the card and the outcome of the run.
  const finishedAt = timestamp();
  // The card is touched only for "done" together with an explicit true. In other cases this is
  // false and the report is still stored.
  const completedCard =
    outcome === 'done' &&
    completeCard === true &&
    completeOwnCard({ workspaceId, programId, id: binding.id }, run.id, binding.revision, {
      at: finishedAt,
      receipt: summary,
      ...(stamp.key && { key: stamp.key }),
    });
  writeRoomRunInputs(run.id, {
    roomCardActionOutcome: { outcome, summary, ...(completedCard && { completedCard }), finishedAt },
  });
  return { recorded: true, outcome, completedCard };
}

/** Only while nobody but this run has changed the card since the press. */
function completeOwnCard(
  address: CardAddress,
  runId: string,
  boundRevision: number,
  receipt: { at: string; receipt: string; key?: string },
): boolean {
  // Reads the card afresh, since it may have moved on while the run was working.
  const { result: card } = getRoomRecord(address.workspaceId, address.programId, address.id);
  const { revision, lastResolution } = card;
  // Two cases pass: the card still has the revision of the press, or its present revision was
  // published by this run. Bound at 4, a run that published 5 may close the card; once somebody
  // else makes it 6, it may not.
  const isOwn =
    revision === boundRevision ||
    (lastResolution?.runId === runId && lastResolution.publishedRevision === revision);
  // Answers false and does not throw, so the caller still records the outcome.
  if (!isOwn || roomCardIsLocked(card)) return false;
  // Passes the revision just read and not the bound one, which is behind if the run has published
  // in between. The receipt is added to the earlier ones.
  changeCard(
    address,
    revision,
    (now) => ({
      ...now,
      status: 'completed',
      reviewed: true,
      error: undefined,
      actionReceipts: [
        ...now.actionReceipts,
        { action: 'proposed_action', status: 'completed', via: 'run', ...receipt },
      ],
    }),
    { sourceRunId: runId },
  );
  return true;
}

export const finishCardActionTool = defineTool({
  name: 'finish_card_action',
  description:
    'Report how the work ended that the owner started from this card, also when it could not be done. Call it once, alone and last: it ends your turn. Say "done" only for what a tool has confirmed.',
  input: ReportSchema,
  sideEffects: 'internal_write',
  permissionCategory: 'write_artifacts',
  reliability: 'idempotent_write',
  parallelSafe: false,
  complianceLevel: 'complete',
  userOnlyInputs: [],
  requiredInputSources: { outcome: 'derived', summary: 'derived' },
  outputSchema: z.object({
    recorded: z.boolean(),
    outcome: ReportSchema.shape.outcome,
    completedCard: z.boolean(),
  }),
  mockResponse: { recorded: true, outcome: 'done', completedCard: false },
  // The model's own closing words win; the summary fills in when there are none.
  endsTurn: (words, { input }) => words || textOf(input.summary),
  run: finishCardAction,
});
