/** The one way by which the Inbox asks a model: without tools, and only as far as three budgets allow. */
import { createLogger } from '#main/log/index.ts';
import {
  callLLMForTextAndUsage,
  computeCost,
  ModelUnavailableError,
  retryWithBackoff,
  withinBudget,
} from '#main/models/index.ts';
import { getProgramRoomBudget, programRoomCreditsForUsd } from '#main/rooms/jobs/index.ts';
import { roomRow } from '#main/rooms/definitions/index.ts';
import { INBOX_TRIAGE_MAX_OUTPUT_TOKENS } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { getCatalogEntry, type ModelPrice } from '#shared/schemas/modelCatalog.ts';
import { inboxCardsOn } from '../common.ts';
import { failureText } from '../sync/transport.ts';

const TIMEOUT_MS = 120_000;

/** No waiting cures these, though some providers report them as too many requests. */
const ACCOUNT_PROBLEM = /billing|credit balance|insufficient_quota|exceeded your current quota|api.?key/i;
/** The provider will not take this very request, and would not the next time. */
const REQUEST_REFUSED =
  /prompt is too long|maximum context length|exceeds the maximum number of tokens|request too large|content.?(?:filter|policy)|usage policy|prohibited.content/i;

const UNKNOWN_PRICE: ModelPrice = { inputPer1M: 3, outputPer1M: 15, cacheWriteInputPer1M: 3.75 };

interface Question {
  system: string;
  user: string;
  maxTokens: number;
}

export interface InboxModelRequest extends Question {
  model: string;
  workspaceId: string;
  runId: string;
  roomId?: string;
}

export interface InboxModelReply {
  text: string;
  inputTokens: number;
  outputTokens: number;
  /** The model stopped at `maxTokens`. */
  truncated: boolean;
}

export type InboxModelCall = (request: InboxModelRequest) => Promise<InboxModelReply>;

/** Answers the text as the model wrote it, since rows are rescued from a reply that does not parse. */
export const inboxGatewayCall =
  (label: string, usageType = 'inbox_triage'): InboxModelCall =>
  ({ model, system, user, ...options }) =>
    retryWithBackoff(async () => {
      try {
        const { text, usage, stopReason } = await callLLMForTextAndUsage(model, system, user, {
          ...options,
          usageType,
          timeoutMs: TIMEOUT_MS,
        });
        const { inputTokens, outputTokens } = usage;
        return { text, inputTokens, outputTokens, truncated: stopReason === 'max_tokens' };
      } catch (error) {
        const text = failureText(error);
        throw ACCOUNT_PROBLEM.test(text) ? new Error(text, { cause: error }) : error;
      }
    }, label);

export const inboxTriageGatewayCall = (): InboxModelCall => inboxGatewayCall('inbox-triage');

type BudgetStop = 'workspace_budget' | 'room_budget' | 'cost_cap';
export type PassStop = BudgetStop | 'model_error';

/** `isRefused`: the provider refused the request itself, so its mails have had their try. */
export type Asked =
  | { reply: InboxModelReply; stop?: undefined }
  | { reply?: undefined; stop: PassStop; error?: string; isRefused: boolean };

interface PassOptions {
  workspaceId: string;
  call: InboxModelCall;
  model: string;
  capUsd: number;
  runId: string;
}

/** The calls of one run. After the first that is refused or fails, no other begins. */
export class ModelPass {
  readonly budget: RunBudget;
  /** Those that were begun. */
  calls = 0;
  stoppedBy: PassStop | null = null;
  /** A call failed because the owner's account reaches no model. */
  hasAccountProblem = false;

  readonly #options: PassOptions;
  readonly #underWay = new Set<Promise<Asked>>();

  constructor(options: PassOptions) {
    this.#options = options;
    this.budget = new RunBudget(options.capUsd);
  }

  async ask(question: Question): Promise<Asked> {
    const { system, user, maxTokens } = question;
    const estimate = estimateInboxTriageUsd(this.#options.model, system, user, maxTokens);
    while (!this.stoppedBy) {
      const refusal = this.#reserve(estimate);
      if (!refusal) {
        const asked = this.#call(question, estimate);
        this.#underWay.add(asked);
        return asked.finally(() => this.#underWay.delete(asked));
      }
      // A call holds far more than it will cost: there may be room once it is settled.
      if (refusal !== 'workspace_budget' && this.budget.inFlight) await Promise.race(this.#underWay);
      else this.stoppedBy = refusal;
    }
    return { stop: this.stoppedBy, isRefused: false };
  }

  #reserve(usd: number): BudgetStop | null {
    const { workspaceId } = this.#options;
    const { spentUsd, reservedUsd } = this.budget;
    if (!withinBudget(workspaceId)) return 'workspace_budget';
    if (!roomBudgetAllows(workspaceId, spentUsd + reservedUsd + usd)) return 'room_budget';
    return this.budget.reserve(usd) ? null : 'cost_cap';
  }

  async #call(question: Question, estimate: number): Promise<Asked> {
    const { call, model, workspaceId, runId } = this.#options;
    this.calls++;
    try {
      const roomId = inboxBudgetRoomId(workspaceId);
      const reply = await call({ ...question, model, workspaceId, runId, ...(roomId && { roomId }) });
      this.budget.settle(estimate, computeCost(model, reply.inputTokens, reply.outputTokens));
      return { reply };
    } catch (failure) {
      this.budget.settle(estimate, 0);
      this.stoppedBy ??= 'model_error';
      const error = failureText(failure).slice(0, 300);
      this.hasAccountProblem ||= failure instanceof ModelUnavailableError || ACCOUNT_PROBLEM.test(error);
      return { stop: 'model_error', error, isRefused: REQUEST_REFUSED.test(error) };
    }
  }
}

/** What the Inbox's own model calls may cost. */
const log = createLogger('inbox');

/** The cap of one pass, in US dollars. A call holds its estimate until its cost is known. */
class RunBudget {
  readonly capUsd: number;
  spentUsd = 0;
  reservedUsd = 0;

  constructor(capUsd: number) {
    this.capUsd = capUsd;
  }

  get inFlight(): boolean {
    return this.reservedUsd > 1e-12;
  }

  reserve(usd: number): boolean {
    if (this.spentUsd + this.reservedUsd + usd > this.capUsd + 1e-9) return false;
    this.reservedUsd += usd;
    return true;
  }

  settle(reservedUsd: number, actualUsd: number): void {
    this.reservedUsd -= reservedUsd;
    this.spentUsd += actualUsd;
  }
}

/** Never too little: no token is shorter than a byte. */
function estimateInboxTriageUsd(
  model: string,
  system: string,
  user: string,
  maxTokens = INBOX_TRIAGE_MAX_OUTPUT_TOKENS,
): number {
  const { inputPer1M, outputPer1M, cacheWriteInputPer1M } = getCatalogEntry(model)?.price ?? UNKNOWN_PRICE;
  const bytes = Buffer.byteLength(system) + Buffer.byteLength(user);
  return (bytes * Math.max(inputPer1M, cacheWriteInputPer1M ?? 0) + maxTokens * outputPer1M) / 1_000_000;
}

function roomBudgetAllows(workspaceId: string, usd: number): boolean {
  try {
    if (!roomRow(workspaceId, INBOX_PROGRAM_ID)) return true;
    const { remainingCredits } = getProgramRoomBudget(workspaceId, INBOX_PROGRAM_ID);
    return remainingCredits === null || programRoomCreditsForUsd(usd) <= remainingCredits;
  } catch (err) {
    log.warn({ err, workspaceId }, 'Inbox triage could not read the room budget; not sorting');
    return false;
  }
}

/** The room whose month the calls count toward. */
const inboxBudgetRoomId = (workspaceId: string): string | undefined =>
  inboxCardsOn(workspaceId) ? roomRow(workspaceId, INBOX_PROGRAM_ID)?.id : undefined;
