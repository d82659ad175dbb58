/** What the Inbox's own model calls may cost. */
import { createLogger } from '#main/log/index.ts';
import { getProgramRoomBudget, programRoomCreditsForUsd, roomRow } from '#main/rooms/index.ts';
import { INBOX_TRIAGE_MAX_OUTPUT_TOKENS } from '#shared/inbox/index.ts';
import { INBOX_PROGRAM_ID } from '#shared/rooms/index.ts';
import { getCatalogEntry, type ModelPrice } from '#shared/schemas/modelCatalog.ts';
import { inboxCardsOn } from '../common.ts';

const log = createLogger('inbox');

const UNKNOWN_PRICE: ModelPrice = { inputPer1M: 3, outputPer1M: 15, cacheWriteInputPer1M: 3.75 };

/** The cap of one pass, in US dollars. A call holds its estimate until its cost is known. */
export class RunBudget {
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
export function estimateInboxTriageUsd(
  model: string,
  system: string,
  user: string,
  maxTokens = INBOX_TRIAGE_MAX_OUTPUT_TOKENS,
): number {
  const { inputPer1M, outputPer1M, cacheWriteInputPer1M } = getCatalogEntry(model)?.price ?? UNKNOWN_PRICE;
  const bytes = Buffer.byteLength(system) + Buffer.byteLength(user);
  return (bytes * Math.max(inputPer1M, cacheWriteInputPer1M ?? 0) + maxTokens * outputPer1M) / 1_000_000;
}

export function roomBudgetAllows(workspaceId: string, usd: number): boolean {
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
export const inboxBudgetRoomId = (workspaceId: string): string | undefined =>
  inboxCardsOn(workspaceId) ? roomRow(workspaceId, INBOX_PROGRAM_ID)?.id : undefined;
