/**
 * Sorts the new mail, newest first. One batch at a time is leased and read from Gmail, while the model works on
 * those before it. A mail uses up a try only when the model was asked about it and gave no usable answer.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import { inArray } from 'drizzle-orm';
import { inboxMessages as messages, timestamp } from '#main/db/index.ts';
import { budgetCause } from '#main/engine/index.ts';
import { datedFact, factsFor } from '#main/knowledge/index.ts';
import type { NewHold } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { resolveFixedModel, vendorNameOf } from '#main/models/index.ts';
import { accountCause } from '#main/rooms/setup/index.ts';
import { getProgramCharter, roomRow, type ProgramCycleSummary } from '#main/rooms/definitions/index.ts';
import { readRoomExtras } from '#main/rooms/workspace/index.ts';
import { spentRoomBudget } from '#main/rooms/jobs/index.ts';
import { generateId } from '#shared/ids.ts';
import {
  INBOX_BACKGROUND_COST_CAP_USD,
  INBOX_BACKGROUND_TRIAGE_BATCHES,
  INBOX_MANUAL_COST_CAP_USD,
  INBOX_MANUAL_TRIAGE_BATCHES,
  INBOX_RULE_LIMITS,
  INBOX_TRIAGE_BATCH_SIZE,
  INBOX_TRIAGE_MAX_OUTPUT_TOKENS,
  INBOX_TRIAGE_PARALLEL,
} from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { activeMailbox, releaseTriageLease, renewTriageLease, takeTriageLease } from '../ledger/mailboxes.ts';
import {
  inState,
  inTransaction,
  ofMailbox,
  selectRows,
  type InboxMailbox,
  type InboxRow,
} from '../ledger/rows.ts';
import {
  failExhaustedRows,
  leaseTriageRow,
  placeClaimedRow,
  recordTriageMiss,
  storeTriageAnswer,
  triageCandidates,
} from '../ledger/triageRows.ts';
import { gmailInboxTransport, type InboxTransport } from '../sync/transport.ts';
import {
  buildInboxTriageUserPrompt,
  isNoteRow,
  linksOf,
  promptSender,
  type BatchMail,
} from './batchPrompt.ts';
import { claimLabel } from '../cards/placeRows.ts';
import { giveRowBack, readExcerpts, SignInStop, type ExcerptReader } from './excerpts.ts';
import { inboxHandoffRooms } from './handoffRooms.ts';
import { buildInboxTriageSystemPrompt, INBOX_TRIAGE_PROMPT_VERSION } from './instructions.ts';
import { judgeInboxTriage } from './judge.ts';
import { inboxTriageGatewayCall, ModelPass, type InboxModelCall, type PassStop } from './modelCalls.ts';
import { inboxOwnerRank, inboxPreferences, inboxTopicVocabulary, newestTopicRules } from './ownerRanking.ts';
import { aliasAt, readInboxTriageReply } from './readReply.ts';

const log = createLogger('inbox');

export type InboxRunMode = 'manual' | 'background';

/**
 * Bounds for one run: the most it may spend and the most batches it may take. Whichever is reached
 * first ends it.
 */
const LIMITS = {
  manual: { capUsd: INBOX_MANUAL_COST_CAP_USD, batches: INBOX_MANUAL_TRIAGE_BATCHES },
  background: { capUsd: INBOX_BACKGROUND_COST_CAP_USD, batches: INBOX_BACKGROUND_TRIAGE_BATCHES },
};

/**
 * Typed by `PassStop`, so a new reason to stop does not compile until it has words for the owner.
 */
const STOP_NOTES: Record<PassStop, string> = {
  workspace_budget:
    'Your monthly AI budget is used up, so new email waits. Raise it in Settings to sort the rest.',
  room_budget: 'This room’s monthly budget is used up, so new email waits. Raise it to sort the rest.',
  cost_cap: 'This check reached its spending limit. The next one sorts the rest.',
  model_error: 'The AI provider could not sort your email. The next check tries again.',
};

/**
 * The most remembered facts that one batch's prompt may carry.
 */
const MOST_TOLD = 12;

/**
 * A function, because a run counts up in the object itself and each run needs its own.
 */
const noCounts = () => ({ triaged: 0, missed: 0, failed: 0, claimed: 0, unreadable: 0, closed: 0 });

export interface InboxTriageOutcome extends Pick<ProgramCycleSummary, 'heldBy' | 'hasMore'> {
  /**
   * False when there was no mailbox or another run held it; nothing was leased or spent then.
   */
  ran: boolean;
  /** For the owner, when mail was left unsorted that should not have been. */
  note: string | null;
  mode: InboxRunMode;
  capUsd: number;
  costUsd: number;
  /** `missed` mail is tried again, `failed` mail has used up its tries. */
  counts: ReturnType<typeof noCounts>;
  /**
   * Set when Gmail refused the sign-in. That ends the run with an outcome, while other errors are
   * thrown.
   */
  signInError: string | null;
}

/**
 * The state that all batches of one run share. Several are under way at once, so their counts,
 * topics and first error come together here.
 */
interface Run extends ExcerptReader {
  counts: InboxTriageOutcome['counts'];
  pass: ModelPass;
  model: string;
  /** Grows with the run's own answers. Read when first needed, since most runs find nothing to sort. */
  vocabulary?: string[];
  /** The ids of the rows that had their turn. None gets a second in one run. */
  seen: Set<string>;
  /**
   * The first error of the run; later ones do not replace it.
   */
  modelError?: string;
}

/** A mailbox's first mail, and older mail that the owner asked for, are sorted at once. */
export const wantsManualRun = (mailbox: InboxMailbox): boolean =>
  !mailbox.lastTriageAt ||
  selectRows(ofMailbox(mailbox.id), inState('new'), inArray(messages.stateReason, ['first_run', 'backfill']))
    .limit(1)
    .get() !== undefined;

/**
 * Fills a batch from the newest candidates. Claimed rows and rows whose lease fails take no place,
 * so it asks again for the rest: if 10 are wanted and 3 turn out to be claimed, the next round
 * asks for 3. It ends because each candidate goes into `seen`, which is passed along to keep it
 * from coming up again.
 */
function leaseBatch({ mailbox, worker, seen, counts }: Run): InboxRow[] {
  const leased: InboxRow[] = [];
  while (leased.length < INBOX_TRIAGE_BATCH_SIZE) {
    const candidates = triageCandidates(mailbox.id, INBOX_TRIAGE_BATCH_SIZE - leased.length, seen);
    if (candidates.length === 0) break;
    for (const row of candidates) {
      seen.add(row.id);
      // Before the lease, which would keep the row from being placed.
      const label = claimLabel(mailbox, row);
      // Counted only if the row really was placed; a false answer adds 0.
      if (label) counts.claimed += Number(placeClaimedRow(row.id, label));
      else if (leaseTriageRow(row.id, worker)) leased.push(row);
    }
  }
  return leased;
}

/**
 * Uses up a try and counts the result. 'moved' is left out of the counts, since the row's fate was
 * decided elsewhere while the model was at work.
 */
function recordMiss({ worker, counts }: Run, row: InboxRow, why: string): void {
  const outcome = recordTriageMiss(row.id, worker, why);
  if (outcome !== 'moved') counts[outcome === 'failed' ? 'failed' : 'missed']++;
}

/**
 * Judges one reply and stores what can be used. The model knows mails only as r1, r2 and so on, so
 * answers find their rows through the aliases of this batch, and an alias outside it is not taken.
 */
function storeReply(run: Run, mails: BatchMail[], text: string, now: Date): void {
  const { mailbox, worker, model } = run;
  const rooms = inboxHandoffRooms(mailbox);
  // The same array serves the whole run and grows below, so a later batch is judged with the
  // topics that earlier ones brought in.
  const vocabulary = (run.vocabulary ??= inboxTopicVocabulary(mailbox.workspaceId));
  const { value, broken, cutOff } = readInboxTriageReply(text);
  const { answers, misses, unknownAliases, nextDropped } = judgeInboxTriage(value, {
    aliases: mails.map(({ alias }) => alias),
    notes: new Set(mails.filter(({ row }) => isNoteRow(row)).map(({ alias }) => alias)),
    vocabulary,
    nextContext: new Map(
      mails.map(({ alias, row }) => [alias, { links: linksOf(row), text: row.excerpt ?? '', rooms }]),
    ),
    now,
  });
  // The log gets numbers and aliases, not the words of a mail or of the reply.
  if (misses.size + unknownAliases.length + nextDropped.size > 0) {
    const lost = {
      misses: misses.size,
      unknownAliases: unknownAliases.length,
      nextDropped: nextDropped.size,
    };
    log.info(
      { mailboxId: mailbox.id, cutOff, broken, ...lost },
      'Not all of an Inbox triage reply was taken',
    );
  }
  const stamp = { model, promptVersion: INBOX_TRIAGE_PROMPT_VERSION };
  // One transaction, so the answers and misses of a batch are stored together or not at all.
  inTransaction(() => {
    for (const { alias, row } of mails) {
      // Each mail of the batch is accounted for. One that the reply passed over is a miss, with an
      // empty reason if the judge gave none.
      const answer = answers.get(alias);
      // An answer for a row that is no longer this worker's is not stored, and counts neither as
      // triaged nor as missed.
      if (!answer) recordMiss(run, row, misses.get(alias) ?? '');
      else if (storeTriageAnswer(row.id, worker, answer, stamp)) run.counts.triaged++;
      vocabulary.push(...(answer?.topics ?? []).filter((topic) => !vocabulary.includes(topic)));
    }
  });
}

/** The goal and the standing rules that the owner gave the room. */
function ownerPriorities(workspaceId: string): string[] {
  const { goalText } = getProgramCharter(workspaceId, INBOX_PROGRAM_ID);
  const { standingRules } = readRoomExtras(workspaceId, INBOX_PROGRAM_ID);
  // The goal comes first. Blank texts are dropped, so a room without goal or rules gives an empty
  // list.
  return [goalText, ...standingRules.map(({ text }) => text)].filter((text) => text.trim() !== '');
}

/**
 * Facts are looked up for the batch as a whole, by its senders, subjects and excerpts. A missing
 * excerpt simply adds nothing to the text.
 */
const toldOf = (workspaceId: string, rows: readonly InboxRow[]): string[] =>
  factsFor(workspaceId, {
    matter: rows.map((row) => [promptSender(row), row.subject, row.excerpt].join(' ')).join('\n'),
    most: MOST_TOLD,
  }).map(datedFact);

async function sortBatch(run: Run, rows: InboxRow[]): Promise<void> {
  const { mailbox } = run;
  // One moment for both the prompt and the judging, however long the model takes, so the two
  // cannot disagree about what today is.
  const now = new Date();
  // Read anew for each batch, so a rule that the owner sets during a run counts from the next
  // batch on.
  const ranking = inboxPreferences(mailbox.workspaceId);
  const mails = rows.map((row, index) => {
    const { rule } = inboxOwnerRank({ senderKey: row.senderAddress, noteToSelf: isNoteRow(row) }, ranking);
    // Aliases follow the position in the batch and begin again at r1 in the next, so they mean
    // nothing outside it.
    return { alias: aliasAt(index), row, ownerRule: rule ?? undefined };
  });
  const asked = await run.pass.ask({
    system: buildInboxTriageSystemPrompt(),
    user: buildInboxTriageUserPrompt(mails, now, {
      priorities: ownerPriorities(mailbox.workspaceId),
      told: toldOf(mailbox.workspaceId, rows),
      topicRules: newestTopicRules(ranking).slice(0, INBOX_RULE_LIMITS.promptVocabulary),
      rooms: inboxHandoffRooms(mailbox),
    }),
    maxTokens: INBOX_TRIAGE_MAX_OUTPUT_TOKENS,
  });
  // A reply that broke off comes this way too; its complete rows are still worth storing.
  if (asked.reply) return storeReply(run, mails, asked.reply.text, now);
  // Neither reply nor error: the pass stopped before asking. The rows stay leased and are given
  // back without a try when the run ends.
  if (!asked.error) return;
  run.modelError ??= asked.error;
  log.warn({ mailboxId: mailbox.id, rows: rows.length, error: asked.error }, 'Inbox triage call failed');
  // Given back, a batch that the provider will never take would stand before all older mail for ever.
  if (asked.isRefused) for (const row of rows) recordMiss(run, row, asked.error);
}

/**
 * Leases and reads batch after batch while earlier ones are with the model. A batch whose mails
 * all drop out in reading still uses up one of `batches`, which keeps the loop bounded.
 */
async function sortBatches(run: Run, batches: number): Promise<void> {
  const { mailbox, worker, pass } = run;
  const underWay = new Set<Promise<void>>();
  const failures: unknown[] = [];
  try {
    for (let left = batches; left > 0; left--) {
      // The lease is renewed before each batch. If that fails, another run may own the mailbox,
      // and no more mail may be taken.
      if (pass.stoppedBy || failures.length > 0 || !renewTriageLease(mailbox.id, worker)) break;
      const leased = inTransaction(() => leaseBatch(run));
      if (leased.length === 0) break;
      const rows = await readExcerpts(run, leased);
      if (rows.length === 0) continue;
      // Comes after the reading, so the next batch is ready as soon as one of those under way is
      // done.
      if (underWay.size >= INBOX_TRIAGE_PARALLEL) await Promise.race(underWay);
      // A failure is collected instead of rejected, so neither the race nor the wait at the end
      // can throw and leave other batches unattended. The loop sees it before it leases again.
      const sorting: Promise<void> = sortBatch(run, rows)
        .catch((error: unknown) => void failures.push(error))
        .finally(() => underWay.delete(sorting));
      underWay.add(sorting);
      // Rows whose text is stored already need no wait: the window must get its turn all the same.
      await breathe();
    }
  } finally {
    // What is paid for is stored, whatever stopped the run.
    await Promise.all(underWay);
  }
  // Thrown only after all batches have settled. Of several failures the first is reported.
  if (failures.length > 0) throw failures[0];
}

/**
 * The model's error goes first because it carries the provider's own words. A refused batch can
 * set it even where the pass itself went on.
 */
function noteOf({ pass: { stoppedBy }, modelError, counts }: Run): string | null {
  if (modelError) return `${STOP_NOTES.model_error} (${modelError})`;
  if (stoppedBy) return STOP_NOTES[stoppedBy];
  // Only a run with no success at all is worth a note: 0 triaged and 3 missed gives one, 1 triaged
  // and 3 missed does not.
  const wasInVain = counts.triaged === 0 && counts.missed + counts.failed > 0;
  return wasInVain ? 'The AI provider’s answer could not be used, so new email was not sorted.' : null;
}

/** What new mail waits for, where that ends by itself or by the owner. */
function causeOf({ mailbox: { workspaceId }, pass, model }: Run): NewHold | undefined {
  switch (pass.stoppedBy) {
    case 'workspace_budget':
      return budgetCause(workspaceId);
    case 'room_budget':
      return spentRoomBudget(roomRow(workspaceId, INBOX_PROGRAM_ID)?.id ?? '');
    case 'model_error': {
      const reason = pass.hasAccountProblem
        ? 'Your account with the AI provider does not work, so new email is not sorted.'
        : 'The AI provider does not answer, so new email is not sorted.';
      return { cause: 'model', causeId: vendorNameOf(model), reason };
    }
    // The cost cap ends up here as well: it holds nothing up, and the outcome reports it as
    // `hasMore`.
    default:
      return undefined;
  }
}

/**
 * Takes the mailbox's lease, sorts batches until a limit or a problem ends the run, and gives back
 * what got no answer. Budgets, provider errors and a lost sign-in come back in the outcome; other
 * errors are thrown, but only after the leases are released.
 */
export async function runInboxTriage(
  workspaceId: string,
  options: { transport?: InboxTransport; call?: InboxModelCall; mode?: InboxRunMode } = {},
): Promise<InboxTriageOutcome> {
  const { transport = gmailInboxTransport, call = inboxTriageGatewayCall() } = options;
  const mailbox = activeMailbox(workspaceId);
  // Asking for 'background' does not rule out a manual run: a mailbox with first or backfilled
  // mail waiting is raised to the larger limits.
  const mode = options.mode === 'manual' || (mailbox && wantsManualRun(mailbox)) ? 'manual' : 'background';
  const { capUsd, batches } = LIMITS[mode];
  const counts = noCounts();
  // Holds the very `counts` object that the run counts up in, so the outcome spread from it at the
  // end has the final numbers.
  const idle = { ran: false, mode, capUsd, costUsd: 0, counts, signInError: null } as const;
  if (!mailbox) return { ...idle, note: 'No mailbox to sort.' };

  const model = resolveFixedModel('inbox_triage');
  const runId = `inbox-triage/${mailbox.id}/${Date.now()}/${mode}`;
  const pass = new ModelPass({ workspaceId, call, model, capUsd, runId });
  // New for each run, so a row leased by an earlier run is not taken for this one's.
  const worker = `inbox-triage-${generateId()}`;
  // Stands before the `try`, so a run that did not get the lease never reaches the release below.
  if (!takeTriageLease(mailbox.id, worker)) return { ...idle, note: 'Another run is sorting this mailbox.' };

  const run: Run = { mailbox, transport, worker, counts, pass, model, seen: new Set() };
  let signInError: string | null = null;
  try {
    // Rows that have no tries left are failed first, before any batch is leased.
    counts.failed += failExhaustedRows(mailbox.id);
    await sortBatches(run, batches);
  } catch (error) {
    // The cleanup below runs in either case. Only a sign-in problem goes on to a normal outcome.
    if (!(error instanceof SignInStop)) throw error;
    signInError = error.message;
  } finally {
    // Whatever is still this run's has had no answer: a budget, the provider or Gmail stood in the way.
    inTransaction(() => run.seen.forEach((rowId) => giveRowBack(rowId, worker)));
    // The stamp is set even after a failure, so the mailbox no longer counts as never sorted.
    // First mail that is still waiting makes the next run manual all the same.
    releaseTriageLease(mailbox.id, worker, { lastTriageAt: timestamp() });
  }
  const note = signInError ? 'Gmail needs you to sign in again.' : noteOf(run);
  // The sign-in comes before any budget or model cause, as no mail can be read until the owner has
  // dealt with it.
  const heldBy = signInError ? accountCause(mailbox.connectionId) : causeOf(run);
  const hasMore = pass.stoppedBy === 'cost_cap';
  return { ...idle, ran: true, note, heldBy, hasMore, costUsd: pass.budget.spentUsd, signInError };
}
