/**
 * Mails the brief to the owner's team, once the owner has reviewed it. Its titles come from public pages, so no model
 * takes part: the run is one stage of code, which asks and then sends.
 */
import { eq } from 'drizzle-orm';
import { z } from 'zod';
import { findBuiltinConnection } from '#main/connections/index.ts';
import { executionEngine } from '#main/contracts/engine.ts';
import { inputGates } from '#main/contracts/inputGates.ts';
import { getDb, getSetting, upsertSetting, workflowRuns as runs } from '#main/db/index.ts';
import { dispatchMcpToolCall, prepareAdHocQuickRun, readRun, type StageOutcome } from '#main/engine/index.ts';
import { getProgramFlag } from '#main/lib/index.ts';
import { DEFAULT_ASSISTANT_AGENT_ID } from '#shared/defaultAssistant.ts';
import { emailAddressSchema } from '#shared/emailAddresses.ts';
import type { RfpBucketId } from '#shared/rfp/index.ts';
import { buildBriefModel } from './briefModel.ts';
import { renderRfpBriefText } from './renderBrief.ts';

/**
 * Ids the stage that the plan's single step refers to; a run's stored plan holds this text, so
 * changing it strands runs planned under the old id.
 */
const SEND_BRIEF_STAGE = 'rfp-brief:send:v1';
const RECIPIENTS_KEY = 'rfp_brief_recipients';
const TITLE = 'Email pipeline brief to team';
/**
 * Serves both as the option offered in the question and as the literal that ApprovalSchema
 * accepts, so the two cannot drift apart.
 */
const SEND = 'Send it as it stands';

const PLAN = {
  executionPolicy: { executor: 'serial' },
  steps: [{ id: 'send', goal: TITLE, definitionRef: { definitionId: SEND_BRIEF_STAGE } }],
};

/**
 * `rfpBrief` is fixed when the run is made. Later changes to the recipients or the pipeline do not
 * alter what the owner reviews or what is mailed.
 */
const InputsSchema = z.object({
  rfpBrief: z.object({ connectionId: z.string(), to: z.string(), subject: z.string(), body: z.string() }),
  /** Where the engine keeps the answer to a stage's question. */
  proposalAnswer: z.object({ answer: z.string() }).optional(),
});

/** The room sends the text with a decision. Elsewhere the owner picks the one option; what is typed there is no approval. */
const ApprovalSchema = z.union([
  z.object({ decision: z.enum(['continue', 'approve']), answer: z.string().default('') }),
  z.object({ answer: z.literal(SEND) }).transform(() => ({ answer: '' })),
]);

type BriefEmail =
  | { success: true; runId: string }
  | { success: false; reason: 'disabled' | 'no_recipients' | 'no_email_connection' | 'empty' };

/**
 * A null setting becomes an empty string, which JSON.parse rejects. Missing values, broken JSON
 * and a wrong shape therefore all end as undefined.
 */
function parseJson<Shape extends z.ZodType>(shape: Shape, json: string | null): z.output<Shape> | undefined {
  try {
    return shape.parse(JSON.parse(json ?? ''));
  } catch {
    return undefined;
  }
}

/**
 * The list is validated as a whole: one bad address among three yields an empty list, not the
 * other two.
 */
export const briefRecipients = (workspaceId: string): string[] =>
  parseJson(z.array(emailAddressSchema), getSetting(workspaceId, RECIPIENTS_KEY)) ?? [];

export const setBriefRecipients = (workspaceId: string, recipients: string[]): void =>
  upsertSetting(workspaceId, RECIPIENTS_KEY, JSON.stringify([...new Set(recipients)]));

/**
 * Checks run in order and the first that fails names the reason. No run is created until all of
 * them pass.
 */
export function emailRfpBrief(workspaceId: string, bucket?: RfpBucketId): BriefEmail {
  if (!getProgramFlag(workspaceId, 'programs.shareableOutput')) return { success: false, reason: 'disabled' };
  const recipients = briefRecipients(workspaceId);
  if (recipients.length === 0) return { success: false, reason: 'no_recipients' };
  const gmail = findBuiltinConnection(workspaceId, 'google-workspace');
  if (gmail?.status !== 'connected') return { success: false, reason: 'no_email_connection' };
  const model = buildBriefModel(workspaceId, { bucket });
  if (!model?.opportunities.length) return { success: false, reason: 'empty' };

  // Folding whitespace keeps the subject on one line, whatever the labels contain.
  const rfpBrief = {
    connectionId: gmail.id,
    to: recipients.join(', '),
    subject: `${model.scopeLabel} — ${model.preparedFor}`.replace(/\s+/g, ' '),
    body: renderRfpBriefText(model),
  };
  // The run is created and given its plan within one transaction, and started only after that
  // returns, so the engine does not pick it up before the plan is in place.
  const runId = getDb().transaction((db) => {
    const run = prepareAdHocQuickRun({
      workspaceId,
      agentId: DEFAULT_ASSISTANT_AGENT_ID,
      triggerKind: 'manual',
      taskTitle: TITLE,
      prompt: TITLE,
      inputs: { rfpBrief },
    });
    db.update(runs)
      .set({ playbookSnapshot: { planData: PLAN } })
      .where(eq(runs.id, run.runId))
      .run();
    return run.runId;
  });
  executionEngine.startRun(runId);
  return { success: true, runId };
}

const ended = (content: string): StageOutcome => ({ output: { content }, costUsd: 0 });

/**
 * Takes two passes over the same run. Without an answer it returns the question, with the body as
 * context; with one it sends, or ends unsent.
 */
export async function sendBrief(runId: string, signal: AbortSignal): Promise<StageOutcome> {
  const run = readRun(runId);
  if (!run) throw new Error('This run no longer exists.');
  const { rfpBrief, proposalAnswer: review } = InputsSchema.parse(run.inputs);
  const { connectionId, to, subject, body } = rfpBrief;
  if (!review) return { question: `Send this brief to ${to}?`, context: body, options: [SEND] };
  // An answer of {"decision":"approve","answer":"New text"} yields "New text", while the bare
  // option yields an empty string. Anything else parses to undefined and nothing is sent.
  const approval = parseJson(ApprovalSchema, review.answer);
  if (!approval) return ended('The brief was not sent.');

  // An edit replaces the body only; recipient and subject stay as stored. Blank text falls back to
  // the stored body.
  const mail = { to, subject, body: approval.answer.trim() ? approval.answer : body };
  // The review was the approval. A send that is in doubt would need another, and is therefore refused.
  const result = await dispatchMcpToolCall(connectionId, 'gmail_send', mail, {
    workspaceId: run.workspaceId,
    agentId: run.agentId,
    runId,
    approved: true,
    whoIsThere: { isOwnerHere: true, canAsk: false },
    signal,
    inputGate: inputGates,
    emit: () => {},
    trace: [],
  });
  if (result.ok && !result.isError) return ended(`Sent the brief to ${to}.`);
  // Throwing, not returning an outcome, keeps an unconfirmed send from reading as a finished one.
  // The mail may still have gone out, hence the advice to look first.
  throw new Error(
    'Gmail has not confirmed the brief. Look in your Sent folder; if it is not there, check the connection and email the brief again.',
    { cause: result },
  );
}
